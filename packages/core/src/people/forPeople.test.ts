/*
 * A table of messages with the one answer each must get.
 */
import { expect, test } from 'vitest'
import { isForPeople } from './forPeople.ts'

test.each([
  ['@Mira, which file?', true],
  ['@mira okafor look', true],
  ['Ask her. @Mira?', true],
  ['(@Zoë) ja', true],
  ['@Mira @vuzez both of you', false],
  ['mend the test', false],
  ['write to a@mira.org', false],
  ['update @mira/tools', false],
  ['read @mira.ts', false],
  ['do @Mira’s idea', false],
  ['@Miranda is nobody here', false],
  ['@Ada, I talk to myself', false],
])('%s', (text, isForThem) => {
  expect(isForPeople(text, ['Mira Okafor', 'Zoe\u0308 B.'])).toBe(isForThem)
})
