/*
 * Joins records with distinct channels into one, and expects a throw once a channel repeats, even
 * with the very same handler.
 */
import { expect, test } from 'vitest'
import { joinHandlers } from './handlers.ts'

test('a channel that two services answer keeps the host from starting', () => {
  const board = { 'vl:vuzez-publish': () => 'board' }
  const tray = { 'vl:tray': () => 'tray' }
  expect(joinHandlers(board, tray)).toEqual({ ...board, ...tray })
  expect(() => joinHandlers(board, tray, { ...board })).toThrow('Two services answer vl:vuzez-publish')
})
