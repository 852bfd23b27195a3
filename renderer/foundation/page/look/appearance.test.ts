import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { setAssistiveTech, writeAppearance, writeThemePreference } from '#renderer/foundation/kept/appearance.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import themeScript from '#renderer/public/theme.js?raw'
import { APPEARANCE_STYLE_ID, installAppearanceEngine, resolveThemeMode } from './appearance.ts'
import { applyGlassLevel, effectiveGlassLevel, glassFallback, installGlassLevel, setGlassLevel } from './glass.ts'
import { setVuzezStill, stillMotion } from './stillMotion.ts'

const root = document.documentElement

/** What the system asks for, as media queries say it. */
const system = { light: false, contrast: false }
/**
 * Every query handed out in a test, so that `change` can reach its listeners.
 */
const queries = new Set<EventTarget>()
const change = (wishes: Partial<typeof system>) => {
  // First the new values, then the events: listeners read `matches` while they are being told.
  Object.assign(system, wishes)
  for (const query of queries) query.dispatchEvent(new Event('change'))
}

beforeEach(() => {
  localStorage.clear()
  vi.spyOn(window, 'matchMedia').mockImplementation((media) => {
    // Goes by words in the media text; a query about anything else, such as motion, doesn't match.
    const matches = () => (media.includes('light') ? system.light : media.includes('contrast') && system.contrast)
    // A getter, so a query kept by the code under test shows the present wish and not the one at
    // its creation.
    const query = Object.defineProperty(new EventTarget(), 'matches', { get: matches })
    queries.add(query)
    return query as MediaQueryList
  })
})

afterEach(() => {
  vi.restoreAllMocks()
  queries.clear()
  Object.assign(system, { light: false, contrast: false })
  setAssistiveTech(false)
})

describe('the page', () => {
  it('shows each choice at once, also the system’s', () => {
    onTestFinished(installAppearanceEngine())
    // Installing again gives back the same stop function, so there is only one installation to
    // end.
    expect(installAppearanceEngine()).toBe(installAppearanceEngine())
    expect({ ...root.dataset }).toMatchObject({ theme: 'dark' })
    change({ light: true })
    expect(root.dataset['theme']).toBe('light')
    writeThemePreference('dark')
    expect(root.dataset['theme']).toBe('dark')
    // `screenReader` alone brings `motion: 'still'`; no choice about motion is written.
    writeAppearance({ contrast: 'strong', font: 'system', fontSize: 16, sessionWidth: 'wide', screenReader: true })
    expect({ ...root.dataset }).toMatchObject({
      contrast: 'strong',
      font: 'system',
      fontSize: '16',
      sessionWidth: 'wide',
      screenReader: 'on',
      motion: 'still',
    })
    const style = () => document.querySelectorAll(`#${APPEARANCE_STYLE_ID}`)
    expect([style().length, style()[0]!.textContent]).toEqual([1, expect.stringContaining('--font-body-size: 16px')])
    localStorage.clear()
    // A window gets no `storage` event for its own `clear`, so the test sends one. A null key
    // means that everything was cleared.
    dispatchEvent(new StorageEvent('storage', { key: null }))
    // `toEqual` allows no leftovers: each attribute but the theme must be gone. The theme is
    // `light` because the system still asks for it.
    expect({ ...root.dataset }).toEqual({ theme: 'light' })
    expect([style().length, style()[0]!.textContent]).toEqual([1, ''])
  })

  it('stops following when told', () => {
    // Installs and stops at once; `dark` is left from the installation, and the later choice must
    // not reach the page.
    installAppearanceEngine()()
    writeThemePreference('light')
    expect(root.dataset['theme']).toBe('dark')
  })

  it('has the same theme before its first picture', () => {
    // `blue` is no theme and null removes the choice; the early script and `resolveThemeMode` must
    // agree on these too.
    for (const choice of ['light', 'dark', 'blue', null]) {
      for (const light of [true, false]) {
        system.light = light
        writePref('theme', choice)
        // Runs the script's text afresh for each case, as a page does when it loads.
        new Function(themeScript)()
        expect(root.dataset['theme']).toBe(resolveThemeMode(choice, light))
      }
    }
    // Merely reaching for `localStorage` can throw where the browser denies storage; the script
    // must still set a theme.
    vi.spyOn(window, 'localStorage', 'get').mockImplementation(() => {
      throw new DOMException('denied', 'SecurityError')
    })
    new Function(themeScript)()
    expect(root.dataset['theme']).toBe('dark')
  })

  it('stands still when the person says so, or has it read out', () => {
    onTestFinished(installAppearanceEngine())
    // The store and the page's attribute, side by side, as they must always agree.
    const isStill = () => [stillMotion.getState().still, root.dataset['motion'] === 'still']
    expect(isStill()).toEqual([false, false])
    setVuzezStill(true)
    expect(isStill()).toEqual([true, true])
    setVuzezStill(false)
    setAssistiveTech(true)
    expect(isStill()).toEqual([true, true])
    // The person's own no outranks the assistive technology that was reported.
    writeAppearance({ screenReader: false })
    expect(isStill()).toEqual([false, false])
  })
})

describe('glass', () => {
  it('is as the person chose, unless the system wants more contrast', () => {
    const stop = installGlassLevel()
    expect(root.dataset['glass']).toBe(glassFallback())
    setGlassLevel('clear')
    expect(root.dataset['glass']).toBe('clear')
    change({ contrast: true })
    expect([root.dataset['glass'], effectiveGlassLevel()]).toEqual(['solid', 'solid'])
    change({ contrast: false })
    // The choice was only overruled, not lost, so it returns once the system's wish ends.
    expect(root.dataset['glass']).toBe('clear')
    setGlassLevel(null)
    // Going back to no choice removes the stored key instead of storing a default.
    expect([root.dataset['glass'], localStorage.length]).toEqual([glassFallback(), 0])
    stop()
    // Levels are matched exactly, so the capital letter makes this an unknown one, treated like no
    // choice.
    writePref('glass', 'Clear')
    expect(applyGlassLevel()).toBe(glassFallback())
  })

  it.each([
    ['X11; Linux x86_64', 'solid'],
    ['Linux; Android 15', 'frosted'],
    ['Macintosh', 'frosted'],
  ])('without a choice depends on the system: %s', (agent, level) => expect(glassFallback(agent)).toBe(level))
})
