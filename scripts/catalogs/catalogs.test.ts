/*
 * Holds every translated catalog, the glossaries with their examples and the words of the shell to
 * the rules of `check.ts`, and tries those rules on small made-up texts. It also reads the
 * program's sources, to find English keys that nobody asks for and built-in things without words.
 * Folders are named relative to the working directory, so the tests have to run from the root of
 * the repository. Most tests gather what is wrong in a list and expect it to be empty, so that a
 * failure shows all of it at once.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { BROWSER_TOOLS } from '#core/records/browserTools.ts'
import { shellWords, type Word } from '#desktop/words/words.ts'
import { builtInProfiles } from '#engine/missions/builtInProfiles.ts'
import { builtInSkills } from '#engine/skills/builtIn.ts'
import { HOST_CATALOG } from '#main/texts/english.ts'
import { wordlessFeatures } from '#renderer/apps/features/entries.ts'
import { cutHostTexts } from '../setup/hostTexts.mjs'
import { checkCatalog, currentTexts, faultsOf, type Language, openTexts, wantedTexts } from './check.ts'
import { catalogs, english, source } from './files.ts'
import { languages } from './languages.ts'
import { type Term, terms as englishTerms } from './languages/writing.ts'

test('no catalog has a fault', () => {
  const faults = Object.entries(catalogs).flatMap(([code, file]) =>
    checkCatalog(code as Language, file, english, source),
  )
  expect(faults).toEqual([])
})

test.each(Object.entries(languages))(
  '%s names each thing by a word of its own, and its examples keep the rules',
  (code, { terms, examples }) => {
    // A term for which English has no word is left out, since a text can't be searched for it.
    const own = Object.entries(terms).filter(([term]) => englishTerms[term as Term])
    const words = own.map(([, word]) => word)
    // Keeps each word that already stood earlier in the list, so two terms with the same word show
    // up here by that word.
    expect(words.filter((word, at) => words.indexOf(word) !== at)).toEqual([])
    const faults = Object.entries(examples).flatMap(([key, text]) => [
      ...faultsOf(code as Language, key, text, english[key]!),
    ])
    expect(faults).toEqual([])
  },
)

test('what the shell says keeps the rules of its language', () => {
  // English is what the others are compared with, so it isn't checked against itself.
  const faults = Object.entries(shellWords).flatMap(([code, words]) =>
    code === 'en'
      ? []
      : Object.entries(words).flatMap(([key, text]) =>
          [...faultsOf(code as Language, key, text, shellWords.en[key as Word])].map((fault) => [
            code,
            key,
            fault,
            text,
          ]),
        ),
  )
  expect(faults).toEqual([])
})

test('a text whose English has changed is open until it is translated anew, in all of its forms', () => {
  const before = { 'file.one': '{n} file', 'file.other': '{n} files', 'kind.other': 'Other', gone: 'Gone' }
  const now = { 'file.one': '{n} file', 'file.other': '{n} documents', 'kind.other': 'Other', fresh: 'New' }
  const texts = {
    'file.one': '{n} plik',
    'file.few': '{n} pliki',
    'file.many': 'x',
    'file.other': 'x',
    'kind.other': 'Inne',
  }
  const open = openTexts('pl', texts, now, before)
  // `fresh` was never translated, so there is no earlier English to show with it.
  expect(open.filter(({ before }) => !before)).toEqual([{ key: 'fresh', english: 'New' }])
  // English has no `few`, so this form takes its text from `other`, both for today and for the
  // time when it was translated.
  expect(open.find(({ key }) => key === 'file.few')).toEqual({
    key: 'file.few',
    english: '{n} documents',
    before: '{n} files',
  })
  // Only `file.other` changed, yet `file.one` is missing here too: forms of one text are
  // translated together. `gone` drops out because today's English no longer has it.
  expect(currentTexts('pl', { ...texts, gone: 'x' }, now, before)).toEqual({ 'kind.other': 'Inne' })
  expect(cutHostTexts(now, texts, before)).toEqual({ 'kind.other': 'Inne' })
})

test('host and pages say the same in English, so that one translation serves both', () => {
  // A host key that the pages' catalog lacks fails as well, as `undefined` is not its text.
  expect(Object.entries(HOST_CATALOG).filter(([key, text]) => english[key] !== text)).toEqual([])
})

test('every text is asked for, as far as keys are written out', () => {
  // Tests and the English catalogs are left out: a key that is written only there would count as
  // asked for.
  const code = ['desktop', 'main', 'packages/core/src', 'renderer'].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((name) => /\.tsx?$/.test(name) && !/\.test\.|english\.ts$/.test(name))
      .map((name) => readFileSync(`${folder}/${name}`, 'utf8')),
  )
  const found = (part: RegExp) => new Set(code.flatMap((text) => [...text.matchAll(part)].map((match) => match[1]!)))
  const whole = found(/(?<=['"`])([\w.-]+)(?=['"`])/g)
  // The rest is put together while the program runs, often of a whole key and one more word.
  const begun = [...found(/`(\w+\.[\w.-]*)\$\{/g)]
  // Catches the end of a key whose beginning is filled in, such as `.name` after a closing brace.
  const ended = [...found(/\}([._][\w.-]+)`/g)]
  // Generous on purpose: one template that begins with `file.` makes every key under `file.` count
  // as asked for. A key reported here is therefore written nowhere in a form that these patterns
  // find.
  const isAsked = (key: string) =>
    whole.has(key) || begun.some((part) => key.startsWith(part)) || ended.some((part) => key.endsWith(part))
  // A key may also be asked for without its last part: `file` in the code covers `file.one` and
  // `file.other`.
  expect(Object.keys(english).filter((key) => !isAsked(key) && !isAsked(key.replace(/\.\w+$/, '')))).toEqual([])
})

test('what comes with the program has its words in the catalog', () => {
  const things = {
    skills: builtInSkills.map(({ name }) => name),
    plugins: readdirSync('marketplace').filter((name) => existsSync(`marketplace/${name}/plugin.json`)),
    'plugins.features': [...new Set(wordlessFeatures.values())],
    'customize.profiles': builtInProfiles.map((document) => /^id = "(.+)"$/m.exec(document)![1]!),
    connectors: BROWSER_TOOLS.map(({ name }) => name),
  }
  const keys = Object.entries(things).flatMap(([kind, ids]) =>
    ids.flatMap((id) => [`${kind}.own.${id}.line`, `${kind}.own.${id}.name`]),
  )
  // Comparing whole lists works both ways: a new thing without a name or line fails, and so do
  // words left behind by a thing that was removed.
  expect(
    Object.keys(english)
      .filter((key) => /\.own\..+\.(line|name)$/.test(key))
      .sort(),
  ).toEqual(keys.sort())
})

test('a text with a count has all forms of its language, in the host too', () => {
  const files = { 'file.one': '{n} file', 'file.other': '{n} files', 'kind.other': 'Other' }
  // Polish gets `few` and `many` beside the two English forms. `kind.other` stays a single key,
  // because without a `kind.one` it isn't a text with a count.
  const polish = wantedTexts('pl', files)
  expect([...polish.keys()].sort()).toEqual(['file.few', 'file.many', 'file.one', 'file.other', 'kind.other'])
  expect([...wantedTexts('ja', files).keys()]).toEqual(['file.other', 'kind.other'])
  // The host's English has only `one` and `other`, but the Polish forms have to survive the cut.
  // Both `kind` keys go, as this host has no such text.
  const texts = { 'file.few': '{n} pliki', 'file.many': '{n} plików', 'kind.other': 'Inne', 'kind.few': 'x' }
  expect(Object.keys(cutHostTexts({ 'file.one': '', 'file.other': '' }, texts))).toEqual(['file.few', 'file.many'])
})

test.each<[Language, source: string, text: string, fault: string | null]>([
  ['de', 'Open {name} in Chrome.', '{name} in Chrome öffnen.', null],
  ['de', 'Open {name}', '{nam} öffnen', 'other places for values'],
  ['de', 'Your files are safe.', 'Ihre Dateien sind sicher.', 'a word of another form of address'],
  ['de', 'Do you trust it?', 'Trauen Sie dem?', 'a word of another form of address'],
  ['ja', 'Quit Ridavuz?', 'Ridavuz を終了しますか？', null],
  ['ja', 'Try again.', 'もう一度お試しください.', 'another end than .'],
  ['fr', 'Loading…', 'Chargement...', '... in place of …'],
  ['pl', 'Find “{name}”', 'Znajdź "{name}"', 'quotation marks "'],
  ['ru', 'Press Escape', 'Нажмите Esc', 'without Escape'],
  ['uk', 'Up to 1,000 files', 'До 100 файлів', 'other numbers'],
  ['sv', 'Try this once more', 'Try this once more', 'not translated'],
  ['cs', 'Switch branches', 'Přepnout větve', null],
  ['tr', 'Switch the account of GitHub', 'GitHub hesabını değiştir', null],
  ['de', 'No sessions in {folder}', 'Keine Konversationen in {folder}', 'session is Sitzung'],
])('in %s "%s" as "%s": %s', (code, source, text, fault) => {
  // The neutral key keeps clear of the exceptions that `faultsOf` makes for certain keys.
  const found = [...faultsOf(code, 'a.key', text, source)]
  // Without a fault the list has to be empty; otherwise the named fault must be among those found,
  // and others may stand beside it.
  expect(found).toEqual(fault ? expect.arrayContaining([fault]) : [])
})
