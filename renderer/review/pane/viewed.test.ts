/*
 * Checks how putBack joins the marks this window left with those now stored, one row for each
 * outcome when two windows write.
 */
import { expect, it } from 'vitest'
import { putBack } from './viewed.ts'

it.each([
  ['is put back where another window wrote at the same moment', { a: '1' }, { b: '2' }, { a: '1', b: '2' }],
  ['is taken away again where another window wrote at the same moment', {}, { a: '1', b: '2' }, { b: '2' }],
  ['stays gone where another window has taken it away since', { a: '1', c: '3' }, { c: '3' }, { c: '3' }],
  ['stays beside what another window has added since', { a: '1' }, { a: '1', b: '2' }, { a: '1', b: '2' }],
])('a mark %s', (_, left, there, marks) => {
  // putBack doesn't read the time, so any number will do.
  const whole = putBack(JSON.stringify(there), { path: 'a', left: left as Record<string, string>, at: 0 })
  expect(JSON.parse(whole!)).toEqual(marks)
})
