import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { readAppearance, writeAppearance, writeThemePreference } from '#renderer/foundation/kept/appearance.ts'
import { setVuzezStill } from '#renderer/foundation/page/look/stillMotion.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { openSettingsWindow } from '#renderer/settings/testing/settings.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name: `${name}, hex color` })

async function type(name: string, text: string) {
  await userEvent.fill(field(name), text)
  await userEvent.keyboard('{Enter}')
}

beforeEach(() => {
  writeThemePreference('dark')
  return () => setVuzezStill(false)
})

test('each colour is tried before it is kept, and only what differs from the theme is', async () => {
  openSettingsWindow({ at: '/appearance' })
  await type('Accent', 'ABC')
  await expect.element(field('Accent')).toHaveValue('#aabbcc')
  expect(readAppearance().custom).toEqual({
    dark: { preset: null, background: null, foreground: null, accent: '#aabbcc' },
  })

  await type('Accent', 'ABC')
  await expect.element(field('Accent')).toHaveValue('#aabbcc')

  await type('Accent', '12345')
  await expect.element(page.getByText(/^Enter a hex color/)).toBeVisible()
  await type('Accent', '#aabbcc')
  await type('Text', '#05070b')
  await expect.element(page.getByText(/hard to read on this background \(1:1\)/)).toBeVisible()
  await expect.element(field('Text')).toHaveValue('#05070b')
  expect(readAppearance().custom.dark?.foreground).toBe(null)

  await type('Text', '')
  await expect.element(page.getByText(/hard to read/)).not.toBeInTheDocument()
  await type('Accent', '')
  expect(readAppearance().custom).toEqual({})
})

test('the colours are those of the theme that shows', async () => {
  openSettingsWindow({ at: '/appearance' })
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
  expect(readAppearance().sessionDensity).toBe('comfortable')
  await button('Save').click()
  expect(readAppearance().sessionDensity).toBe('compact')
  await expect.element(button('Save')).not.toBeInTheDocument()
  // Another window saves another one.
  writeAppearance({ sessionDensity: 'focused' })
  await expect.element(button('Focused')).toHaveAttribute('aria-pressed', 'true')
})

test('with a screen reader nothing moves, whatever is chosen here', async () => {
  openSettingsWindow({ at: '/appearance?row=reduce_motion', state: hostState({ assistiveTech: true }) })
  await button('Off').click()
  const still = page.getByRole('switch', { name: 'Reduce motion' })
  await expect.element(still).toBeEnabled()
  await button('On').click()
  await expect.element(still).toBeDisabled()
  await expect.element(still).toBeChecked()
  await expect.element(page.getByText('Always on while a screen reader is in use.')).toBeVisible()
})
