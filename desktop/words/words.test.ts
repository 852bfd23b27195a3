import { expect, it } from 'vitest'
import { english } from './english.ts'
import { fill, shellWords, wordsFor } from './words.ts'

it.each([
  [['cs-CZ', 'en'], 'cs'],
  [['xx', 'de_AT.UTF-8'], 'de'],
  [['es-ES'], 'es-419'],
  [['pt'], 'pt-BR'],
  [['in'], 'id'],
  [['zh-CN'], 'zh-Hans'],
  [['zh-TW'], 'zh-Hant'],
  [['zh-Hant-HK'], 'zh-Hant'],
  [['C'], 'en'],
  [[], 'en'],
])('%j speaks %s', (languages, locale) => expect(wordsFor(languages).locale).toBe(locale))

it.each(Object.entries(shellWords))('%s keeps the places for values', (_, words) => {
  const places = (text: string) => text.match(/\{\w+\}/g) ?? []
  for (const [word, text] of Object.entries(english)) {
    const translated = words[word as keyof typeof words]
    expect(translated.trim(), word).toBe(translated)
    expect(places(translated), word).toEqual(places(text))
  }
})

it('fills in values as they are', () => expect(fill('Replace “{name}”?', { name: '$& {x}' })).toBe('Replace “$& {x}”?'))
