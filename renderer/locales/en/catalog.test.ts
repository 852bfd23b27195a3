/*
 * Guards the English texts in two ways: those that the host also holds must read the same in the
 * pages' catalog, and each text of that catalog must be well formed. Both tests build plain data
 * and compare it whole, so that a failure shows the keys concerned.
 */
import { expect, test } from 'vitest'
import { HOST_CATALOG } from '#main/texts/english.ts'
import { english } from './index.ts'

/** The host fills in where people write to; a page has it in its text. */
const support = 'support@ridavuz.invalid'

test('host and pages say the same thing in the same words', () => {
  // A string pattern replaces the first match only, so this fits texts that have `{address}` once.
  const host = Object.entries(HOST_CATALOG).map(([key, text]) => [key, text.replace('{address}', support)])
  const pages: Record<string, string> = english
  // The host's keys decide what is compared, so texts that only pages have don't matter. A key
  // that pages lack becomes undefined and fails against the host's text.
  expect(Object.fromEntries(host.map(([key]) => [key, pages[key as string]]))).toEqual(Object.fromEntries(host))
})

test('a text has no brace that isn’t a placeholder, and no form without its twin', () => {
  const texts: [string, string][] = Object.entries(english)
  // Placeholders are cut out first, and any brace left over is an error: `{n} files` leaves `
  // files` and passes, while `{n files` keeps its brace. An empty text counts as broken too.
  const broken = texts.filter(([, text]) => !text || /[{}]/.test(text.replace(/\{\w+\}/g, '')))
  // Asks for `x.other` wherever there is `x.one`.
  const alone = texts.filter(([key]) => key.endsWith('.one') && !(key.replace(/one$/, 'other') in english))
  expect([...broken, ...alone]).toEqual([])
})
