/*
 * Checks how the host picks its language, finds its words and remembers what pages showed. Each
 * test builds real host texts over a temporary folder through `prepare`, which hands back a writer
 * for language files. Catalogs are read once per language and then kept, so a file must be written
 * before the first lookup in its language.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '#main/files/testing.ts'
import { createHostTexts, localeFromSystem } from './texts.ts'

/**
 * Passing the `userData` of an earlier call acts as a restart: a new host over the same remembered
 * files.
 */
function prepare(languages: string[] = [], userData = temporaryFolder()) {
  const localeFolder = join(userData, 'locales')
  mkdirSync(localeFolder, { recursive: true })
  const texts = createHostTexts({ userData, localeFolder, languages: () => languages })
  const write = (name: string, content: unknown) => writeFileSync(join(localeFolder, name), JSON.stringify(content))
  return { ...texts, userData, write }
}

test.each([
  [['nb-NO', 'de-AT'], 'de'],
  [['zh-HK'], 'zh-Hant'],
  [['zh_Hant_SG'], 'zh-Hant'],
  [['zh-SG'], 'zh-Hans'],
  [['in-ID'], 'id'],
  [['pt-PT'], 'pt-BR'],
  [['es-ES'], 'es-419'],
  [[], 'en'],
])('a system in %s speaks %s', (tags, locale) => {
  expect(localeFromSystem(tags)).toBe(locale)
})

test('texts come from the language’s file, where it is sound, and else from English', () => {
  const { hostTranslate, hostTranslatePlural, write } = prepare(['cs'])
  write('cs.json', {
    'action.close': 'Zavřít',
    'action.copy': 7,
    'update.version': 'Verze {version}',
    'workspace.automations_wont_run.other': 'Jiných: {n}',
  })
  expect(hostTranslate('action.close')).toBe('Zavřít')
  expect(hostTranslate('action.copy')).toBe('Copy')
  expect(hostTranslate('update.version')).toBe('Verze {version}')
  // `$&` is a pattern in JavaScript string replacement, so the value must go in literally.
  expect(hostTranslate('update.version', { version: '$&1' })).toBe('Verze $&1')
  // Every object inherits `constructor`; only a catalog's own keys count, so the key itself comes
  // back.
  expect(hostTranslate('constructor' as 'action.copy')).toBe('constructor')
  // Czech puts 1 in the category `one`, which the file lacks, so its own `.other` wins over
  // English `.one`.
  expect(hostTranslatePlural('workspace.automations_wont_run', 1)).toBe('Jiných: 1')
  const english = 'automations won’t run until you open Ridavuz again.'
  expect(hostTranslatePlural('workspace.automations_wont_run', 1200, {}, 'en')).toBe(`1,200 ${english}`)
  // No German file exists, so the English singular is used.
  expect(hostTranslatePlural('workspace.automations_wont_run', 1, {}, 'de')).toMatch(/^1 automation won’t/)
})

test('the host follows the language that pages show, and remembers it', () => {
  const { handlers, currentLocale, onHostLocaleChange, userData } = prepare(['de'])
  const changed = vi.fn()
  onHostLocaleChange(changed)
  // `de` is already current through the system and calls no hook, the first `fr` does, and the
  // second returns early.
  for (const locale of ['de', 'fr', 'fr'] as const) handlers['vl:language'](null, locale)
  expect(currentLocale()).toBe('fr')
  expect(changed).toHaveBeenCalledTimes(1)

  const file = join(userData, 'diagnostics', 'locale')
  expect(readFileSync(file, 'utf8')).toBe('fr\n')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(prepare(['de'], userData).currentLocale()).toBe('fr')
})
