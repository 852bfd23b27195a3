/*
 * Checks that a chosen language takes over once its texts have arrived, and that the switch leaves
 * the search field alone. The module that fetches texts is replaced, so a request for German stays
 * open until the test calls `files.arrive`; that makes the time in between testable. The hook
 * after each test puts the preference, the locale and the `lang` attribute back.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Locale } from '#core/locales.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { installLanguage } from '#renderer/foundation/page/language.ts'
import { getLocale, setLocale } from '#renderer/foundation/texts/texts.ts'
import { openSettingsWindow, shownRows } from '#renderer/settings/testing/settings.tsx'

/**
 * `vi.mock` is moved above the imports, so what its factory uses has to be hoisted too. Each fetch
 * puts its own resolver in `arrive`.
 */
const files = vi.hoisted(() => ({ arrive: (_texts: Record<string, string>) => {} }))

vi.mock('#renderer/foundation/texts/files.ts', () => ({
  spokenLocales: ['en', 'ja', 'de'] satisfies Locale[],
  fetchTexts: (locale: Locale) => (locale === 'en' ? null : new Promise((arrive) => (files.arrive = arrive))),
}))

afterEach(() => {
  writePref('locale', null)
  setLocale('en')
  document.documentElement.lang = 'en'
})

const row = (name: string) => page.getByRole('combobox', { name, exact: true })

test('another language takes the place of the old one when its texts are there, and leaves what is typed', async () => {
  const heard: Locale[] = []
  const { ready, stop } = installLanguage((locale) => heard.push(locale))
  onTestFinished(stop)
  await ready
  const { search } = openSettingsWindow({ at: '/appearance' })
  await userEvent.fill(search, 'Deutsch')
  await expect.poll(shownRows).toEqual(['language'])

  await row('Language').click()
  await page.getByRole('option', { name: 'Deutsch' }).click()
  await expect.element(row('Language')).toHaveTextContent('Deutsch')
  // The row already shows the choice, but no texts have come, so the page still speaks English.
  expect([getLocale(), document.documentElement.lang]).toEqual(['en', 'en'])
  files.arrive({ 'settings.row.language': 'Sprache' })
  await expect.element(row('Sprache')).toBeVisible()
  await expect.element(search).toHaveValue('Deutsch')
  expect([document.documentElement.lang, heard]).toEqual(['de', ['en', 'de']])
})
