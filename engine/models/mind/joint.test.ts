/*
 * Checks `join` on pairs of broken-off text and continuation, each with the exact whole expected.
 */
import { expect, it } from 'vitest'
import { join } from './joint.ts'

// 'ban' and 'ana' share "an", but it starts inside a word, so nothing is dropped; the same holds
// for the 2 of 12.
it.each([
  ['The quick bro', 'wn fox', 'The quick brown fox'],
  ['The quick bro', 'brown fox', 'The quick brown fox'],
  ['The quick ', 'quick brown', 'The quick brown'],
  ['One.\n\nThe quick bro', 'The quick brown fox', 'One.\n\nThe quick brown fox'],
  ['I saw a', 'a dog', 'I saw a dog'],
  ['I saw a', ' dog', 'I saw a dog'],
  ['ban', 'ana', 'banana'],
  ['It takes 12', '2 seconds', 'It takes 122 seconds'],
  ['- one\n- two\n', '- three', '- one\n- two\n- three'],
  ['', 'All of it', 'All of it'],
])('%j and %j are %j', (before, more, whole) => expect(join(before, more)).toBe(whole))
