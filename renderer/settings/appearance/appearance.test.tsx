/*
 * Drives the settings window in a real browser, opened at the appearance page, and checks both
 * what the controls show and what is kept afterwards. The tests act through accessible names in
 * English, then compare the page with `readAppearance`, `soundscapeOn` or a small host object
 * built in the test. An `expect.element` waits until the page agrees, while a plain `expect` reads
 * once, at that moment. The kept values outlive a single window, so the hook before each test sets
 * the theme and hands back the function that undoes the stillness and the sounds.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { FloatingPrefs } from '#core/records/floating.ts'
import { readAppearance, writeAppearance, writeThemePreference } from '#renderer/foundation/kept/appearance.ts'
import { setSoundscape, soundscapeOn } from '#renderer/foundation/notices/sounds.ts'
import { setVuzezStill } from '#renderer/foundation/page/look/stillMotion.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { openSettingsWindow } from '#renderer/settings/testing/settings.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name: `${name}, hex color` })

/**
 * `fill` replaces whatever the field held, so an empty text clears it, and it leaves the focus
 * there for the Enter that follows.
 */
async function type(name: string, text: string) {
  await userEvent.fill(field(name), text)
  await userEvent.keyboard('{Enter}')
}

beforeEach(() => {
  // Custom colours are kept per theme, so the `dark` key expected in the first test depends on
  // this line.
  writeThemePreference('dark')
  return () => {
    setVuzezStill(false)
    setSoundscape(false)
  }
})

test('each colour is tried before it is kept, and only what differs from the theme is', async () => {
  openSettingsWindow({ at: '/appearance' })
  await type('Accent', 'ABC')
  await expect.element(field('Accent')).toHaveValue('#aabbcc')
  // Each of the three digits is doubled and made lower case: ABC becomes #aabbcc. The two
  // untouched colours stay null instead of being filled with the theme's own values.
  expect(readAppearance().custom).toEqual({
    dark: { preset: null, background: null, foreground: null, accent: '#aabbcc' },
  })

  // The same colour again changes nothing in what is kept, yet the field must still turn the typed
  // ABC back into the full form.
  await type('Accent', 'ABC')
  await expect.element(field('Accent')).toHaveValue('#aabbcc')

  // Five digits make no hex colour, so a message appears. The valid entries after it show that a
  // refused text does not block the field.
  await type('Accent', '12345')
  await expect.element(page.getByText(/^Enter a hex color/)).toBeVisible()
  await type('Accent', '#aabbcc')
  await type('Text', '#05070b')
  await expect.element(page.getByText(/hard to read on this background \(1:1\)/)).toBeVisible()
  await expect.element(field('Text')).toHaveValue('#05070b')
  // A readable form is not enough: at a contrast of 1:1 the text colour stays in the field with
  // its warning, but what is kept remains null.
  expect(readAppearance().custom.dark?.foreground).toBe(null)

  // An empty field means the theme's own colour. Once the accent is emptied too, nothing differs
  // any more, and the whole `dark` entry goes instead of staying behind full of nulls.
  await type('Text', '')
  await expect.element(page.getByText(/hard to read/)).not.toBeInTheDocument()
  await type('Accent', '')
  expect(readAppearance().custom).toEqual({})
})

test('the colours are those of the theme that shows', async () => {
  openSettingsWindow({ at: '/appearance' })
  // This refused text is left standing in the dark theme's field. After the switch the field must
  // show the light background, and `custom` must hold no `dark` key.
  await type('Background', 'nonsense')
  await button('Light').click()
  await expect.element(page.getByRole('heading', { name: 'Light theme colors' })).toBeVisible()
  await expect.element(field('Background')).toHaveValue('#f4f7fc')
  await type('Accent', '#7a1fa2')
  expect(Object.keys(readAppearance().custom)).toEqual(['light'])
})

test('the look of the session list is tried, then saved', async () => {
  openSettingsWindow({ at: '/appearance' })
  await button('Compact').click()
  // Pressing a density is a trial: the kept value is still the old one until Save, and Save itself
  // goes once there is nothing left to save.
  expect(readAppearance().sessionDensity).toBe('comfortable')
  await button('Save').click()
  expect(readAppearance().sessionDensity).toBe('compact')
  await expect.element(button('Save')).not.toBeInTheDocument()
  // Another window saves another one.
  writeAppearance({ sessionDensity: 'focused' })
  await expect.element(button('Focused')).toHaveAttribute('aria-pressed', 'true')
})

test('with a screen reader nothing moves, whatever is chosen here', async () => {
  // The host reports assistive technology here. The answer Off outweighs that report, so the
  // motion switch can be used; On then locks it in the checked position.
  openSettingsWindow({ at: '/appearance?row=reduce_motion', state: hostState({ assistiveTech: true }) })
  await button('Off').click()
  const still = page.getByRole('switch', { name: 'Reduce motion' })
  await expect.element(still).toBeEnabled()
  await button('On').click()
  await expect.element(still).toBeDisabled()
  await expect.element(still).toBeChecked()
  await expect.element(page.getByText('Always on while a screen reader is in use.')).toBeVisible()
})

test('the small window is shown from here, and gets other keys without the settings hearing them', async () => {
  // Plays the part of the host's kept preferences. The functions below replace this object as a
  // whole, so the last assertions can compare it directly.
  let prefs: FloatingPrefs = {
    ...{ shown: false, accelerator: 'Control+Alt+Space', fallback: 'Control+Alt+Space', held: true, everywhere: true },
  }
  let canSave = true
  // The throw comes before the assignment, so a failed save leaves the earlier preferences
  // untouched.
  const change = async (to: Partial<FloatingPrefs>) => {
    if (!canSave) throw new Error('Disk full')
    prefs = { ...prefs, ...to }
    return prefs
  }
  const floatingVuzez = {
    get: async () => prefs,
    setShown: (shown: boolean) => change({ shown }),
    // Null keys take the fallback, so after Alt+F6 a call with null brings Control+Alt+Space back.
    setShortcut: async (keys: string | null = null) => ({
      prefs: await change({ accelerator: keys ?? prefs.fallback }),
      problem: null,
    }),
  }
  const { isClosed } = openSettingsWindow({ at: '/appearance?row=vuzez_on_screen', host: { floatingVuzez } })
  const shown = page.getByRole('switch', { name: 'Vuzez on your desktop' })
  await shown.click()
  await expect.element(shown).toBeChecked()
  const keys = page.getByRole('button', { name: /^Shortcut to ask/ })
  await keys.click()
  await expect.element(page.getByText('Press the keys you want')).toBeVisible()
  // Escape ends the listening and keeps the old keys. It must not reach the window as well, which
  // `isClosed` checks further down.
  await userEvent.keyboard('{Escape}')
  await expect.element(keys).toHaveTextContent('Ctrl+Alt+Space')
  await keys.click()
  // Holds Alt down while F6 is pressed, then lets it go, so both arrive as one shortcut.
  await userEvent.keyboard('{Alt>}{F6}{/Alt}')
  await expect.element(keys).toHaveTextContent('Alt+F6')
  expect([prefs, isClosed()]).toMatchObject([{ shown: true, accelerator: 'Alt+F6' }, false])
  await button('Reset').click()
  await expect.element(keys).toHaveTextContent('Ctrl+Alt+Space')
  // From here every change is rejected. The click asks for the small window to be hidden, and the
  // switch must stay checked because the host still has `shown: true`.
  canSave = false
  await shown.click()
  await expect.element(page.getByText('Couldn’t save this setting')).toBeVisible()
  await expect.element(shown).toBeChecked()
  await page.getByRole('switch', { name: 'Ocean sounds' }).click()
  expect(soundscapeOn()).toBe(true)
})
