import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { HOST_CATALOG } from '#main/texts/english.ts'
import { cutHostTexts } from '../setup/hostTexts.mjs'
import { checkCatalog, faultsOf, type Language, type Texts, wantedTexts } from './check.ts'

const folder = fileURLToPath(new URL('../../renderer/locales/', import.meta.url))
const jsonIn = (path: string) => readdirSync(path).filter((name) => name.endsWith('.json'))
const english: Texts = Object.assign(
  {},
  ...jsonIn(`${folder}en`).map((name) => JSON.parse(readFileSync(`${folder}en/${name}`, 'utf8'))),
)

test('no catalog has a fault', () => {
  const faults = jsonIn(folder).flatMap((name) =>
    checkCatalog(name.slice(0, -'.json'.length) as Language, readFileSync(folder + name, 'utf8'), english),
  )
  expect(faults).toEqual([])
})

test('host and pages say the same in English, so that one translation serves both', () => {
  expect(Object.entries(HOST_CATALOG).filter(([key, text]) => english[key] !== text)).toEqual([])
})

test('a text with a count has all forms of its language, in the host too', () => {
  const files = { 'file.one': '{n} file', 'file.other': '{n} files', 'kind.other': 'Other' }
  const polish = wantedTexts('pl', files)
  expect([...polish.keys()].sort()).toEqual(['file.few', 'file.many', 'file.one', 'file.other', 'kind.other'])
  expect([...wantedTexts('ja', files).keys()]).toEqual(['file.other', 'kind.other'])
  const texts = { 'file.few': '{n} pliki', 'file.many': '{n} plików', 'kind.other': 'Inne', 'kind.few': 'x' }
  expect(Object.keys(cutHostTexts({ 'file.one': '', 'file.other': '' }, texts))).toEqual(['file.few', 'file.many'])
})

test.each<[Language, source: string, text: string, fault: string | null]>([
  ['de', 'Open {name} in Chrome.', '{name} in Chrome öffnen.', null],
  ['de', 'Open {name}', '{nam} öffnen', 'other places for values'],
  ['de', 'Your files are safe.', 'Ihre Dateien sind sicher.', 'a word of another form of address'],
  ['ja', 'Quit Ridavuz?', 'Ridavuz を終了しますか？', null],
  ['ja', 'Try again.', 'もう一度お試しください.', 'another end than .'],
  ['fr', 'Loading…', 'Chargement...', '... in place of …'],
  ['pl', 'Find “{name}”', 'Znajdź "{name}"', 'quotation marks "'],
  ['ru', 'Press Escape', 'Нажмите Esc', 'without Escape'],
  ['uk', 'Up to 1,000 files', 'До 100 файлів', 'other numbers'],
  ['sv', 'Try this once more', 'Try this once more', 'not translated'],
])('in %s "%s" as "%s": %s', (code, source, text, fault) => {
  const found = [...faultsOf(code, 'a.key', text, source)]
  expect(found).toEqual(fault ? expect.arrayContaining([fault]) : [])
})
