/*
 * Saves a list of turns into a fresh store and checks how spendingSince sums them up by provider.
 * totalsOf then adds up three of the same turns without the store. A turn's place in the list
 * gives its id and decides whether the slice takes it.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { TurnRecord } from '#engine/records.ts'
import { openStore } from '#engine/store/store.ts'
import { spendingSince, totalsOf } from './spending.ts'
import { saveTurn } from './turns.ts'

const usage = (usd: number, usd_priced = true) => ({ output_tokens: 10, input_tokens: 100, cost: { usd, usd_priced } })

/**
 * The first is one millisecond before the moment asked for and drops out; the second is exactly at
 * it and counts.
 */
const turns: Partial<TurnRecord>[] = [
  { created_at: '2026-01-31T23:59:59.999Z', effective_provider: 'dear', usage: usage(100) },
  { created_at: '2026-02-01T00:00:00.000Z', effective_provider: 'dear', usage: usage(0.5) },
  { created_at: '2026-02-02T00:00:00.000Z', effective_provider: 'dear', usage: usage(0.25) },
  // Nobody knows what all of it cost.
  { created_at: '2026-02-02T00:00:00.000Z', effective_provider: 'dear', usage: usage(0.1, false) },
  // Paid in the conversation that it was copied from.
  { created_at: '2026-02-02T00:00:00.000Z', effective_provider: 'dear', usage: usage(0.25), copy_of: 'turn_2' },
  { created_at: '2026-02-03T00:00:00.000Z', effective_provider: 'own', usage: usage(0) },
  { created_at: '2026-02-03T00:00:00.000Z', effective_provider: 'unknown', usage: usage(0, false) },
  { created_at: '2026-02-03T00:00:00.000Z', usage: { output_tokens: 0 } },
  { created_at: '2026-02-03T00:00:00.000Z', effective_provider: 'own' },
]

it('sums up what was spent since a moment, with each provider', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-spending-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const store = await openStore({ folder, clock: systemClock })
  // Vitest runs these in reverse order, so the store stops before its folder is removed.
  onTestFinished(store.stop)
  const empty = { thread_id: 'a', status: 'completed', item_ids: [], input_summary: '' } as const
  await store.write((sql) => {
    for (const [at, turn] of turns.entries()) saveTurn(sql, { ...empty, id: `turn_${at}`, ...turn } as TurnRecord)
  })
  // `own` has a known price of 0, `unknown` has none and so gets null. Both sort as 0 with one
  // turn each, so they stay in the order in which their rows came.
  expect(store.read((sql) => spendingSince(sql, '2026-02-01T00:00:00.000Z'))).toEqual([
    { key: 'dear', turns: 3, cost_usd: 0.75, priced_turns: 2, unpriced_turns: 1 },
    { key: 'own', turns: 1, cost_usd: 0, priced_turns: 1, unpriced_turns: 0 },
    { key: 'unknown', turns: 1, cost_usd: null, priced_turns: 0, unpriced_turns: 1 },
  ])
  // The unpriced turn adds its tokens, but its 0.1 stays out of the cost.
  expect(totalsOf(turns.slice(1, 4))).toMatchObject({ input_tokens: 300, output_tokens: 30, cost_usd: 0.75 })
})
