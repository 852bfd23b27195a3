/*
 * Checks how a language is chosen, how texts are looked up while languages load, and how times,
 * durations and lists read. The lookup and plural tests build a catalog of their own with
 * `page()`, whose fetches stay open until the test ends them, so the order of arrival is in the
 * test's hands. The tests of formats, of `ownWords.ts` and of the screen use the page's shared
 * texts instead. Those start in English and keep their language between tests, so a test that
 * changes it has to set it back.
 */
import { act, type ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { describe, expect, it, vi } from 'vitest'
import { createTexts, type Pack } from './createTexts.ts'
import { formatAge, formatClockTime, formatDuration, formatOrList, formatRelativeTime } from './formats.ts'
import { chooseLocale, type Locale } from '#core/locales.ts'
import { named, translateWithFallback } from './ownWords.ts'
import { setLocale } from './texts.ts'
import { translateLive, useLocale } from './useLocale.tsx'

describe('the language of a new page', () => {
  // The tags of a row are the person's languages in order of preference: `nb-NO de-AT` gives `de`,
  // because the first has no match. `constructor` is there because every plain object inherits
  // that name, and it must not pass for a language.
  it.each<[string, Locale]>([
    ['zh-TW', 'zh-Hant'],
    ['zh_Hant_HK', 'zh-Hant'],
    ['zh-CN', 'zh-Hans'],
    ['zh-SG ja', 'zh-Hans'],
    ['pt-PT', 'pt-BR'],
    ['es', 'es-419'],
    ['in-ID', 'id'],
    ['FR-ca', 'fr'],
    ['nb-NO de-AT', 'de'],
    ['sr-Latn', 'en'],
    ['constructor', 'en'],
    ['', 'en'],
  ])('for a person who reads %s is %s', (tags, locale) => {
    // Splitting the empty row gives one empty tag, not an empty list; the call without a list has
    // its own test below.
    expect(chooseLocale(tags.split(' '))).toBe(locale)
  })

  it('is English when the system names none', () => expect(chooseLocale()).toBe('en'))
})

/** A page with a few texts; `arrive` and `fail` end the fetching of a language. */
function page() {
  const fetches: { locale: Locale; arrive(pack: Pack): void; fail(): void }[] = []
  // The entry is pushed as soon as `resource` is called, so `fetches[0]` is the first language
  // asked for, and is there once `setLocale` returns.
  const resource = (locale: Locale) =>
    new Promise<Pack>((arrive, fail) => void fetches.push({ locale, arrive, fail: () => fail(new Error('offline')) }))
  const texts = createTexts({
    builtIn: {
      en: { hello: 'Hello', named: '{a} and {b}', 'file.one': '{n} file', 'file.other': '{n} files', blank: 'Words' },
      'zh-Hans': { hello: '你好' },
    },
    resource,
  })
  const heard: string[] = []
  // Notes what a listener sees at the moment it is told: language and version must have changed by
  // then.
  texts.subscribeLocale((locale) =>
    heard.push(`${locale} ${texts.localeVersion()} ${texts.translate('hello' as string)}`),
  )
  return {
    ...texts,
    fetches,
    heard,
    // A plain `string` passes as `KnownKey`; a key written out would have to be in the real
    // catalog.
    say: (key: string, values?: Record<string, string>) => texts.translate(key, values),
  }
}

it('shows an id as it is where no table and no catalog has words for it', () => {
  const table = { hooks: 'customize.hooks' } as const
  // `constructor` is inherited by the table, not its own, so the id comes back.
  expect(['hooks', 'constructor'].map((id) => named(table, id))).toEqual(['Hooks', 'constructor'])
  expect(translateWithFallback('markdown.alert.tip', 'Hint')).toBe('Tip')
  // The fallback is returned as it stands: its `{n}` is not treated as a place to fill.
  expect(translateWithFallback('no.such', '{n} of them')).toBe('{n} of them')
})

describe('a text', () => {
  it('shows its key when no language has it', () => {
    const { say, hasTranslation } = page()
    expect([say('toString'), say('state.new')]).toEqual(['toString', 'state.new'])
    // English counts as a translation for `pl`, even before anything was fetched.
    expect([hasTranslation('hello', 'pl'), hasTranslation('toString')]).toEqual([true, false])
  })

  it('takes values as they are, once, and keeps the places that got none', () => {
    const { say } = page()
    expect(say('named')).toBe('{a} and {b}')
    // In a replacement string `$&` would mean the matched text; a value must come out as written.
    expect(say('named', { a: '$& {b}' })).toBe('$& {b} and {b}')
  })

  it('is English until its language has arrived, and where that lacks it', async () => {
    const { say, setLocale, loadLocale, fetches, heard } = page()
    setLocale('pl')
    setLocale('pl')
    const loads = [loadLocale('pl'), loadLocale('pl')]
    expect(say('hello')).toBe('Hello')
    // The second `setLocale` returns early, and both `loadLocale` calls share the fetch under way.
    expect(fetches).toHaveLength(1)
    fetches[0]!.arrive({ hello: 'Cześć', blank: '' })
    await Promise.all(loads)
    // An empty text is a translation too and must not fall back to English.
    expect([say('hello'), say('blank'), say('named')]).toEqual(['Cześć', '', '{a} and {b}'])
    expect(heard).toEqual(['pl 1 Hello', 'pl 2 Cześć'])
  })

  it('follows the last choice when languages arrive late, and keeps the others for later', async () => {
    const { say, setLocale, loadLocale, fetches, heard } = page()
    setLocale('pl')
    setLocale('ja')
    fetches[1]!.arrive({ hello: 'こんにちは' })
    await loadLocale('ja')
    fetches[0]!.arrive({ hello: 'Cześć' })
    // The pack is stored only after `arrive` has returned, so `loadLocale` still finds the load
    // under way and the test can wait for it.
    await loadLocale('pl')
    expect(say('hello')).toBe('こんにちは')
    // Polish arrived while Japanese was current: it is kept, but nobody is told.
    expect(heard).toEqual(['pl 1 Hello', 'ja 2 Hello', 'ja 3 こんにちは'])
    setLocale('pl')
    expect([say('hello'), fetches.length]).toEqual(['Cześć', 2])
  })

  it('stays English when its language can’t be had, until someone asks again', async () => {
    const { say, setLocale, loadLocale, fetches, heard } = page()
    setLocale('pl')
    fetches[0]!.fail()
    await loadLocale('pl')
    // A failed load resolves rather than rejects, and tells no listener; the one notice is from
    // `setLocale`.
    expect([say('hello'), heard.length]).toEqual(['Hello', 1])
    const again = loadLocale('pl')
    fetches[1]!.arrive({ hello: 'Cześć' })
    await again
    expect(say('hello')).toBe('Cześć')
  })

  it('is there at once in a language that comes with the page, the rest when it was fetched', async () => {
    const { say, setLocale, loadLocale, fetches } = page()
    setLocale('zh-Hans')
    expect([say('hello'), say('blank')]).toEqual(['你好', 'Words'])
    fetches[0]!.arrive({ blank: '词' })
    await loadLocale('zh-Hans')
    expect([say('hello'), say('blank')]).toEqual(['你好', '词'])
  })
})

describe('a text that depends on a count', () => {
  it('takes the form of its language, then that language’s general one, and English only without both', async () => {
    const { translatePlural, loadLocale, fetches } = page()
    const files = (count: number, locale: Locale) => translatePlural('file' as string, count, undefined, locale)
    expect([1, 2, 1234].map((count) => files(count, 'en'))).toEqual(['1 file', '2 files', '1,234 files'])
    // Polish puts 5 under `many`, which English lacks, so `file.other` is used.
    expect([1, 5].map((count) => files(count, 'pl'))).toEqual(['1 file', '5 files'])
    const load = loadLocale('pl')
    fetches[0]!.arrive({ 'file.one': '{n} plik', 'file.few': '{n} pliki', 'file.other': '{n} pliku' })
    await load
    // The pack has no `many` either: 5 takes the Polish `other`, while 22 is `few` like 2.
    expect([1, 2, 5, 22].map((count) => files(count, 'pl'))).toEqual(['1 plik', '2 pliki', '5 pliku', '22 pliki'])
  })

  it('shows the caller’s own writing of the count', () => {
    expect(page().translatePlural('file' as string, 3, { n: 'three' })).toBe('three files')
  })
})

const second = 1000
const minute = 60 * second
const hour = 60 * minute
const day = 24 * hour
/**
 * Noon by local time, so the dates expected below hold in any time zone, even if summer time
 * shifts them by an hour.
 */
const now = new Date(2026, 5, 15, 12).getTime()

describe('times', () => {
  // Seconds are rounded before they are split: 59,500 ms become 60 s, thus 1 min 0 s. Hours don't
  // turn into days, and a negative time counts as 0.
  it.each([
    [59_499, '59 s'],
    [59_500, '1 min 0 s'],
    [hour, '1 h 0 min'],
    [25 * hour + 61 * second, '25 h 1 min'],
    [-5, '0 s'],
  ])('%i ms took %s', (milliseconds, text) => expect(formatDuration(milliseconds)).toBe(text))

  // Each unit is rounded only once it is chosen: 45 days are 1.5 months, shown as 2, and -1.5
  // minutes round up to -1.
  it.each([
    [0, 'now'],
    [-90 * second, '1 minute ago'],
    [-day, 'yesterday'],
    [45 * day, 'in 2 months'],
    [-800 * day, '2 years ago'],
  ])('%i ms from now is %s', (distance, text) => expect(formatRelativeTime(now + distance, now)).toBe(text))

  // Ages are cut, not rounded: an hour short of 7 days is still `6d`. A moment in the future
  // counts as now, and the year appears only when it differs.
  it.each([
    [59 * second, 'now'],
    [-5 * minute, 'now'],
    [5 * minute, '5m'],
    [3 * hour, '3h'],
    [7 * day - hour, '6d'],
    [7 * day, 'Jun 8'],
    [200 * day, 'Nov 27, 2025'],
  ])('a row of %i ms ago is marked %s', (age, text) => expect(formatAge(now - age, now)).toBe(text))

  it('are read from a clock on the wall, also after the computer moved to another time zone', () => {
    expect(formatClockTime(new Date(2026, 0, 2, 0, 5))).toBe('00:05')
    // 330 minutes ahead of UTC, so 20:00 becomes 01:30. The formatter was kept from the call
    // before, which shows that it doesn't hold on to the old zone.
    const offset = vi.spyOn(Date.prototype, 'getTimezoneOffset').mockReturnValue(-330)
    expect(formatClockTime('2026-01-02T20:00:00Z')).toBe('01:30')
    offset.mockRestore()
  })

  it('say nothing of a moment that is none', () => {
    expect([formatClockTime(null), formatClockTime('soon')]).toEqual(['', ''])
    expect([formatRelativeTime(undefined), formatAge('soon')]).toEqual([null, null])
  })
})

it('joins choices as the language does', () => {
  const all = (locale: Locale) => [[], ['a'], ['a', 'b'], ['a', 'b', 'c']].map((items) => formatOrList(items, locale))
  expect(all('en')).toEqual(['', 'a', 'a or b', 'a, b, or c'])
  expect(all('de').at(-1)).toBe('a, b oder c')
})

/**
 * `kept` stays the same element when `Screen` draws again, and React skips those; the text inside
 * changes only because it subscribes itself.
 */
function Screen({ kept }: { kept: ReactNode }) {
  return (
    <>
      {useLocale()}: {kept}
    </>
  )
}

it('on the screen, components and texts handed out earlier follow the language', async () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  const place = document.createElement('p')
  const root = createRoot(place)
  await act(async () => root.render(<Screen kept={translateLive('duration.s', { s: 5 })} />))
  expect(place.textContent).toBe('en: 5 s')
  await act(async () => setLocale('fr'))
  // Only the beginning is compared, since English stands in until the French texts are there.
  expect(place.textContent).toMatch(/^fr: 5/)
  await act(async () => root.unmount())
  setLocale('en')
})
