/*
 * Checks the sums behind the context card. Each body goes through the engine's own reader for this
 * line first, so fields left out here get what that reader gives them.
 */
import { expect, test } from 'vitest'
import { read } from '#core/records/open.ts'
import { standingLines } from '#core/engine/skills.ts'
import { summarizeStandingContext } from './standing.ts'

const summary = (body: object) =>
  summarizeStandingContext(read(standingLines['GET /v1/threads/{id}/context/standing'].answer, body)!)

const item = (scope: string, tokens_kept: number, more = {}) => ({
  path: scope,
  action: 'kept',
  scope,
  tokens_kept,
  ...more,
})

test('shares are of the budget, or of all there is when that is more', () => {
  const items = [item('user', 1000), item('project', 3000), item('user', 0, { action: 'trimmed' })]
  // A cap of -1 counts as none, so the usual 65,536 bytes at 4 a token make 16,384; 3,000 of these
  // are 18.3%.
  expect(summary({ items, delivery: { cap_bytes: -1 } })).toEqual({
    tokens: 4000,
    budget: 16_384,
    shares: [
      { kind: 'project', tokens: 3000, percent: 18.3 },
      { kind: 'user', tokens: 1000, percent: 6.1 },
    ],
    trimmed: 1,
    skipped: 0,
  })
  // 4,000 bytes are 1,000 tokens, less than the 4,000 in use, so the shares are of the 4,000.
  expect(summary({ items, delivery: { cap_bytes: 4000 } }).shares.map(({ percent }) => percent)).toEqual([75, 25])
})

test('skills and connectors are counted apart', () => {
  const items = [item('user', 5), item('user', 7, { origin: 'skills' }), item('other', 9, { origin: 'connectors' })]
  expect(summary({ items }).shares.map(({ kind, tokens }) => [kind, tokens])).toEqual([
    ['connectors', 9],
    ['skills', 7],
    ['user', 5],
  ])
})
