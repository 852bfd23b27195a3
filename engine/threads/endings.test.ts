/*
 * Ends a turn through `endTurn` in a real store and checks that the waits for the person are taken
 * out of its duration.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { openStore } from '#engine/store/store.ts'
import { saveAsk } from './asks.ts'
import { endTurn } from './endings.ts'
import { saveThread } from './threads.ts'
import { loadTurn, saveTurn } from './turns.ts'

/**
 * Minutes past 59 run on into the next hours, so 70 is ten past one.
 */
const at = (minutes: number) => new Date(Date.UTC(2026, 0, 1, 0, minutes)).toISOString()

it('doesn’t count the time in which a turn waited for the person', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-store-'))
  const store = await openStore({ folder, clock: systemClock })
  onTestFinished(() => {
    store.stop()
    rmSync(folder, { recursive: true })
  })
  const times = { created_at: at(0), updated_at: at(0) }

  await store.write((sql) => {
    saveThread(sql, { id: 'a', archived: false, pending_attention_count: 0, unread: false, dirty: false, ...times })
    const turn = { id: 'turn', thread_id: 'a', item_ids: [], input_summary: '', created_at: at(0) }
    saveTurn(sql, { ...turn, status: 'in_progress' })
    // The second was asked while the first one waited, and the third one never got an answer.
    for (const [id, from, until] of [
      ['1', 10, 70],
      ['2', 20, 80],
      ['3', 90, null],
    ] as const) {
      const record = { id, input_id: id, turn_id: 'turn', request: { questions: [] } }
      const ask = { kind: 'question', thread: 'a', turn: 'turn', record, asked_at: at(from) } as const
      saveAsk(sql, { ...ask, answer: null })
      if (until) saveAsk(sql, { ...ask, answered_at: at(until), answer: { answers: [] } })
    }
    // Ending cancels the open question first, so its wait runs to 120. Waits that overlap count
    // once: 10 to 80 and 90 to 120 make 100 of the 120 minutes, and 20 are left. Added one by one,
    // 60, 60 and 30 would exceed the whole turn.
    endTurn(sql, 'a', 'turn', { status: 'interrupted', at: at(120) })
  })
  expect(store.read((sql) => loadTurn(sql, 'a', 'turn'))?.duration_ms).toBe(20 * 60_000)
})
