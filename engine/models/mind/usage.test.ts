import { expect, it } from 'vitest'
import { usageOf } from './usage.ts'

const price = {
  ...{ input: 2, output: 10, cacheRead: 0.2, source: 'bundled' as const },
  above: [{ tokens: 100_000, input: 4, output: 15, cacheRead: 0.4 }],
}

it.each([
  [{ total: 100_000, cacheRead: 40_000 }, 0.12 + 0.008 + 0.1],
  // All of a long question costs more, and so does its answer.
  [{ total: 100_001, cacheRead: 40_001 }, 0.24 + 0.0160004 + 0.15],
])('counts %j at their price', ({ total, cacheRead }, usd) => {
  const inputTokens = { total, cacheRead, noCache: total - cacheRead, cacheWrite: 0 }
  const usage = { inputTokens, outputTokens: { total: 10_000, text: 10_000, reasoning: 0 } }
  const route = { own: false, facts: { efforts: [], price } }
  const { cost } = usageOf({ usage, firstTokenMs: null, requestMs: 1 }, route)
  expect(cost).toEqual({ usd: expect.closeTo(usd, 6), usd_priced: true })
})
