/*
 * Checks kept choices against the browser's real storage: a value goes through `writePref` into
 * local or session storage and comes back through `readPref`, while followers hear of it. An
 * inline frame plays the second window, so changes from elsewhere arrive as genuine storage
 * events. The later groups build on the same path, first a component using `usePref`, then the
 * appearance and theme functions. Storage is emptied before each test, because several of them
 * count what is left in it.
 */
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import {
  APPEARANCE_DEFAULTS,
  effectiveScreenReader,
  readAppearance,
  readThemePreference,
  setAssistiveTech,
  subscribeAppearance,
  writeAppearance,
  writeThemePreference,
} from './appearance.ts'
import type { PrefKey } from './keys.ts'
import { changePref, changePrefList, followPref, readPref, readPrefList, writePref } from './prefs.ts'
import { usePref } from './usePref.ts'

beforeEach(() => {
  localStorage.clear()
  sessionStorage.clear()
})

/** Another window of the application. */
function otherWindow(): Storage {
  // A frame without an address shares this page's origin and so its `localStorage`, yet it is a
  // document of its own. Its writes therefore raise a trusted storage event here, which `prefs.ts`
  // demands before it calls `overtaken`; an event dispatched by the test wouldn't count.
  const frame = document.createElement('iframe')
  document.body.append(frame)
  onTestFinished(() => frame.remove())
  return frame.contentWindow!.localStorage
}

describe('a choice', () => {
  it('is kept under its name, and heard of here and in other windows', async () => {
    const heard = vi.fn()
    onTestFinished(followPref('theme', heard))
    writePref('glass', 'clear')
    writePref('theme', 'dark')
    // One call, not two: `followPref` compares the full key, so writing `glass` doesn't wake who
    // follows `theme`.
    expect([localStorage.getItem('ridavuz.theme'), heard.mock.calls.length]).toEqual(['dark', 1])
    otherWindow().setItem('ridavuz.theme', 'light')
    // The browser delivers storage events later, not during `setItem`, hence the waiting.
    await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(2))
    expect(readPref('theme')).toBe('light')
    writePref('theme', null)
    expect(localStorage.getItem('ridavuz.theme')).toBeNull()
  })

  it('is changed from what stands there now, not from what was read once', () => {
    writePref('sessions.pinned', '["a"]')
    // This read comes before the other window writes. Were its result reused, the list would end
    // as c, a and the other window's b would be lost. Nothing waits for the storage event either,
    // so the change has to start from what is stored at that moment.
    readPref('sessions.pinned')
    otherWindow().setItem('ridavuz.sessions.pinned', '["b","a"]')
    changePrefList('sessions.pinned', (ids) => ['c', ...ids])
    expect(readPref('sessions.pinned')).toBe('["c","b","a"]')
    changePref('sessions.pinned', (text) => `${text} `)
    expect(readPref('sessions.pinned')).toBe('["c","b","a"] ')
  })

  it('that is a list loses what is too much, and what is none', () => {
    // Three ways to be no list: JSON that is an object, text that can't be parsed, and JSON that
    // is null.
    for (const text of ['{"a":1}', '[', 'null']) {
      writePref('trust-skipped', text)
      expect(readPrefList('trust-skipped')).toEqual([])
    }
    // With `most` at 50, the 60 entries are cut from the end: `/0` to `/49` stay.
    const folders = Array.from({ length: 60 }, (_, at) => `/${at}`)
    changePrefList('trust-skipped', () => folders)
    expect(readPrefList('trust-skipped')).toEqual(folders.slice(0, 50))
    changePrefList('trust-skipped', () => [])
    expect(localStorage).toHaveLength(0)
  })

  it('of one window survives what others choose; a new one begins with the last', () => {
    const key: PrefKey = 'workspace-view.["/work",null].active'
    writePref(key, 'mine')
    otherWindow().setItem(`ridavuz.${key}`, 'theirs')
    // 'mine' lies in session storage, which is asked first; the other window has only replaced the
    // shared value.
    expect(readPref(key)).toBe('mine')
    // Null leaves an empty text in session storage as this window's own "none". Without it the
    // next read would fall through to 'theirs'.
    writePref(key, null)
    otherWindow().setItem(`ridavuz.${key}`, 'theirs')
    expect(readPref(key)).toBeNull()
    // Emptied session storage stands for a new window: it has nothing of its own, not even a
    // "none", and so takes the shared value.
    sessionStorage.clear()
    expect(readPref(key)).toBe('theirs')
  })

  it('of one visit never reaches other windows', () => {
    writePref('needs_you.v1.a', '["turn"]')
    expect([readPref('needs_you.v1.a'), localStorage.length]).toEqual(['["turn"]', 0])
    // Nothing shared could show through a choice of one visit, so here null removes the entry
    // instead of leaving an empty text.
    writePref('needs_you.v1.a', null)
    expect([readPref('needs_you.v1.a'), sessionStorage.length]).toEqual([null, 0])
  })

  it('holds until the page closes when there is no storage, or no room in it', async () => {
    writePref('locale', 'cs')
    const refuse = () => {
      throw new DOMException('denied', 'SecurityError')
    }
    // The getters themselves throw, as in a browser that denies storage, so merely touching
    // `window.localStorage` fails. The 'cs' written before stays in the real storage and matters
    // again once the getters are restored.
    const [local, session] = (['localStorage', 'sessionStorage'] as const).map((name) =>
      vi.spyOn(window, name, 'get').mockImplementation(refuse),
    )
    onTestFinished(() => void vi.restoreAllMocks())
    expect(readPref('locale')).toBeNull()
    const heard = vi.fn()
    onTestFinished(followPref('locale', heard))
    writePref('locale', 'sv')
    writePref('workspace-view.a.pane', 'files')
    writePref('theme', null)
    // Both values are held without storage, and the follower of `locale` heard one change, since
    // the other two writes had other keys.
    expect([readPref('locale'), readPref('workspace-view.a.pane'), heard.mock.calls.length]).toEqual(['sv', 'files', 1])
    expect(readAppearance()).toEqual(APPEARANCE_DEFAULTS)
    local!.mockRestore()
    session!.mockRestore()

    expect(readPref('locale'), 'newer than what lies there').toBe('sv')
    // A change from another window is later than the held 'sv'. Its event makes the handler call
    // `overtaken`, after which reads give the stored 'de'.
    otherWindow().setItem('ridavuz.locale', 'de')
    await vi.waitFor(() => expect(readPref('locale')).toBe('de'))
  })
})

type Side = 'left' | 'right'
const isSide = (text: string): text is Side => text === 'left' || text === 'right'
let choose: (side: Side | null) => void

function Chooser({ pref }: { pref: PrefKey }) {
  const [side, set] = usePref(pref, isSide, 'left')
  choose = (to) => act(() => set(to))
  return side
}

describe('a component with a choice', () => {
  // `tts-voice` is marked `live` in `keys.ts` and `usage-card` isn't; that alone decides whether
  // the mounted component follows a write from outside.
  it.each<[PrefKey, string, string]>([
    ['tts-voice', 'follows others', 'right'],
    ['usage-card', 'stays as it is', 'left'],
  ])('(%s) %s', (key, _, side) => {
    // 'up' fails `isSide`, so the component has to show its fallback 'left'.
    writePref(key, 'up')
    const element = document.createElement('div')
    const root = createRoot(element)
    vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
    // Unmounting comes first, as `act` still needs the global that is taken away after it.
    onTestFinished(() => {
      act(() => root.unmount())
      vi.unstubAllGlobals()
    })
    act(() => root.render(<Chooser pref={key} />))
    expect(element.textContent).toBe('left')
    act(() => writePref(key, 'right'))
    expect(element.textContent).toBe(side)
    choose('right')
    expect([element.textContent, readPref(key)]).toEqual(['right', 'right'])
    choose(null)
    expect([element.textContent, readPref(key)]).toEqual(['left', null])
  })
})

describe('the look that somebody chose', () => {
  // What the system reports isn't in storage, so clearing storage wouldn't reset it for the next
  // test.
  afterEach(() => setAssistiveTech(false))

  it('is read field by field', () => {
    const read = (stored: unknown) => {
      // Written past `writeAppearance`, and a window gets no storage event for its own writes:
      // `readAppearance` must notice the new text by itself.
      localStorage.setItem('ridavuz.appearance', typeof stored === 'string' ? stored : JSON.stringify(stored))
      return readAppearance()
    }
    for (const broken of ['', '{', '[]', 'null', '7']) expect(read(broken)).toEqual(APPEARANCE_DEFAULTS)
    // One bad field doesn't spoil the rest: only `font` is valid here and survives, the others
    // fall back to their defaults.
    expect(read({ fontSize: 20, font: 'system', editorWordWrap: 'no', screenReader: 1, custom: [] })).toEqual({
      ...APPEARANCE_DEFAULTS,
      font: 'system',
    })
    expect(
      read({ editorWordWrap: false, screenReader: false, custom: { dark: { accent: '#fff', preset: 3 } } }),
    ).toEqual({
      ...APPEARANCE_DEFAULTS,
      editorWordWrap: false,
      screenReader: false,
      custom: { dark: { preset: null, background: null, foreground: null, accent: '#fff' } },
    })
    // Unchanged text gives the very same object, so whoever compares by identity sees no change.
    expect(readAppearance()).toBe(readAppearance())
  })

  it('is stored without what is as usual, and one palette at a time', () => {
    const palette = (accent: string) => ({ preset: null, background: null, foreground: null, accent })
    writeAppearance({ fontSize: 16 })
    expect(localStorage.getItem('ridavuz.appearance')).toBe('{"fontSize":16}')
    // 14 is the default size, so nothing differs any more and the whole entry goes.
    writeAppearance({ fontSize: 14 })
    expect(localStorage.getItem('ridavuz.appearance')).toBeNull()
    writeAppearance({ custom: { light: palette('#111111') } })
    // `custom` is merged by palette: writing the dark one keeps the light one, and `undefined`
    // further down removes just the one it names.
    writeAppearance({ custom: { dark: palette('#222222') } })
    writeAppearance({ contrast: 'strong' })
    expect(readAppearance().custom).toEqual({ light: palette('#111111'), dark: palette('#222222') })
    writeAppearance({ custom: { dark: undefined } })
    expect(readAppearance()).toMatchObject({ contrast: 'strong', custom: { light: palette('#111111') } })
    writeAppearance({ contrast: 'default', custom: { light: undefined } })
    expect(localStorage).toHaveLength(0)
  })

  it('leaves the theme to the system unless it is light or dark', () => {
    writeThemePreference('dark')
    expect(readThemePreference()).toBe('dark')
    writeThemePreference('system')
    expect([readThemePreference(), localStorage.length]).toEqual(['system', 0])
    localStorage.setItem('ridavuz.theme', 'blue')
    expect(readThemePreference()).toBe('system')
  })

  it('minds a screen reader that the system reports, unless told otherwise', () => {
    const heard = vi.fn()
    onTestFinished(subscribeAppearance(heard))
    setAssistiveTech(true)
    setAssistiveTech(true)
    expect(heard).toHaveBeenCalledTimes(1)
    // With the system reporting a reader, null follows it and gives true, while an explicit false
    // still wins.
    expect([null, true, false].map((choice) => effectiveScreenReader(choice))).toEqual([true, true, false])
  })
})
