/*
 * Runs two turns against a real store in a temporary folder, and makes its writes fail as on a
 * full disk from a chosen moment on. The stub provider holds both turns in the middle of a reply
 * until then. Turn "a" then writes once more and so meets the error, while "b" only waits for its
 * abort signal. Both must end as failed, with their text kept.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { systemClock as clock } from '#core/clock.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { openStore, type Store } from '#engine/store/store.ts'
import { beginTurn } from './begin.ts'
import { createRunner } from './runner.ts'
import { readSnapshot } from './snapshot.ts'
import { saveThread } from './threads.ts'

it('ends all turns on a full disk at once, with every word that came, and says why', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-full-'))
  const real = await openStore({ folder, clock })
  onTestFinished(() => {
    real.stop()
    rmSync(folder, { recursive: true })
  })
  let isFull = false
  const store: Store = {
    ...real,
    write: (change) =>
      real.write((sql) => {
        const result = change(sql)
        // Checked after the change has run, since a change may itself give up the reserve. As long
        // as that file exists each write fails; once it is gone, writes pass again.
        if (isFull && existsSync(join(folder, 'reserve'))) throw Object.assign(new Error(), { code: 'SQLITE_FULL' })
        return result
      }),
  }
  const turns: Turn[] = []
  const provider = {
    async run(turn: Turn) {
      const reply = turn.reply()
      await reply.write('Two ')
      // Comes after the first write, so two entries here mean that both replies already hold "Two
      // ".
      turns.push(turn)
      while (!isFull) await new Promise((done) => setTimeout(done, 5))
      // The other one hears of it without a word of its own.
      if (turn.threadId === 'a') await reply.write('words')
      // Never resolves, so the turn can end only through its signal.
      await new Promise((_, failed) => turn.signal.addEventListener('abort', failed))
    },
  }
  const runner = createRunner({ store, clock, provider, lookAtFolder: async () => ({ dirty: false }), log: () => {} })
  const at = new Date().toISOString()
  store.enter()
  for (const id of ['a', 'b']) {
    const turn = await store.write((sql) => {
      saveThread(sql, {
        ...{ id, archived: false, pending_attention_count: 0, unread: false, dirty: false },
        ...{ created_at: at, updated_at: at },
      })
      return beginTurn(sql, id, store.alive.id, { prompt: 'Go', images: [] }, at)!.id
    })
    const nothing = { workspace: null, prompt: 'Go', images: [], model: null, effort: null }
    runner.start({ threadId: id, turnId: turn, ...nothing })
  }
  await vi.waitFor(() => expect(turns).toHaveLength(2))
  isFull = true
  await vi.waitFor(() => expect(runner.running).toBe(0), 5000)
  for (const [id, detail] of [
    ['a', 'Two words'],
    ['b', 'Two '],
  ]) {
    // "b" wrote nothing after the disk was full, yet keeps "Two ".
    const { turns, items } = store.read((sql) => readSnapshot(sql, id!))!
    expect(turns).toMatchObject([{ status: 'failed', error: 'The disk is full.' }])
    expect(items).toMatchObject([{ kind: 'user_message' }, { kind: 'agent_message', detail }, { kind: 'error' }])
  }
})
