/*
 * Checks which call a change in a folder is put down to. All tests but the last write real files
 * on a test stage, tell the trail when calls begin and end, and read back what was recorded. The
 * last one runs `createTrail` alone, on a test clock and with numbered snapshots, to see which
 * start each call is compared with.
 */
import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { loadCall } from './records.ts'
import type { Snapshot } from './snapshots.ts'
import { createTestStage, type Stage } from './stage.ts'
import { createTrail, type Trail, type TrailNeeds } from './trail.ts'

let at: Stage
let trail: Trail
beforeEach(async () => {
  at = await createTestStage()
  for (const name of ['a.txt', 'b.txt', 'dir/c.txt']) at.write(name, 'one\n')
  trail = await at.keeper.changes.follow({ thread: at.thread, turn: at.turn, folder: at.folder })
})
afterEach(() => at.remove())

/**
 * `end` only queues the look at a call, so this waits until the folder is settled. A call without
 * a list is "unknown", which is not the same as an empty list.
 */
async function changedBy(call: string) {
  await at.keeper.changes.settled(at.folder)
  const files = at.store.read((sql) => loadCall(sql, call))!.files
  return files?.map(({ path, change }) => `${change} ${path}`).sort() ?? 'unknown'
}

it('knows where a folder has gone, though its files are old', async () => {
  // A rename leaves the files' own times as they were, so `c.txt` looks older than the call that
  // moves it.
  await pause(2100)
  trail.began('move', [], Date.now())
  renameSync(join(at.folder, 'dir'), join(at.folder, 'new'))
  trail.end('move')
  expect(await changedBy('move')).toEqual(['added new/c.txt', 'deleted dir/c.txt'])
})

it('leaves to the person what they wrote before an edit that was told only once it was over', async () => {
  at.write('b.txt', 'mine\n')
  // Without a time, a call that names files counts as begun at most 1000 ms ago. `b.txt`, written
  // 3100 ms ago, lies before that.
  await pause(3100)
  at.write('a.txt', 'two\n')
  trail.began('edit', ['a.txt'], null)
  trail.end('edit')
  expect(await changedBy('edit')).toEqual(['modified a.txt'])
})

it('doesn’t say what a call has changed of which it has seen only a part', async () => {
  const other = await at.another()
  trail.began('long', [], Date.now())
  at.write('a.txt', 'two\n')
  const running = other.run('echo x > made; until [ -e go ]; do sleep 0.02; done')
  while (!existsSync(join(at.folder, 'made'))) await pause(20)
  trail.began('short', [], Date.now())
  at.write('b.txt', 'two\n')
  trail.end('short')
  expect(await changedBy('short')).toBe('unknown')
  at.write('go', '')
  await running
  trail.began('next', [], Date.now())
  trail.end('next')
  await changedBy('next')
  // This could still be seen, but a list with only the later part of `long` would be wrong, so the
  // whole stays unknown.
  rmSync(join(at.folder, 'dir'), { recursive: true })
  trail.end('long')
  expect(await changedBy('long')).toBe('unknown')
})

it('knows what the first of two calls does while the second is let in', async () => {
  const second = trail.begin('first', []).then(() => writeFileSync(join(at.folder, 'a.txt'), 'two\n'))
  // No call is open when both ask, so each queues a start. If the second start took the place of
  // the first, it could already contain the write, and nobody would have made it. `renew` drops it
  // while `first` is at work.
  await Promise.all([second, trail.begin('second', [])])
  trail.end('first')
  trail.end('second')
  expect([...(await changedBy('first')), ...(await changedBy('second'))]).toEqual(['modified a.txt'])
})

it('begins where the person has left the folder while the program thought, and keeps nothing of that', async () => {
  const clock = createTestClock()
  const kept = new Set<number>()
  const seen: unknown[] = []
  let taken = 0
  const running = (call: string, began: number) =>
    ({ record: { call, began }, isTooLate: false }) as ReturnType<TrailNeeds['note']>
  const trail = createTrail({
    clock,
    async snapshot() {
      const number = ++taken
      kept.add(number)
      return { number, isFull: () => false, forget: async () => void kept.delete(number) } as unknown as Snapshot
    },
    note: running,
    queue: (work) => work(),
    async settle(calls, before) {
      // `look` hands this start over and doesn't forget it itself, so it has to be done here.
      const { number } = before as unknown as { number: number }
      seen.push([number, ...calls.map(({ record }) => record.call)])
      await before?.forget()
    },
    acquit: async () => {},
    inTime: (work) => work.then(() => true),
  })
  const call = async (name: string, at: number | null) => {
    trail.began(name, [], at)
    trail.end(name)
    await clock.advance(0)
  }
  await trail.renew()
  await clock.advance(5500)
  // Start 2 is taken after 5000 ms, with start 1 kept as the earlier one. This call began at 4500,
  // so it goes back to 1.
  const early = clock.now() - 1000
  await call('told late', early)
  await clock.advance(60_000)
  await call('told in time', clock.now())
  trail.stop(0)
  // `stop` doesn't cut short the pause in `stayClose`, which can last 30 seconds. The loop ends
  // only once that has run out.
  await clock.advance(60_000)
  expect(seen).toEqual([
    [1, 'told late'],
    [expect.any(Number), 'told in time'],
  ])
  expect((seen[1] as number[])[0]).toBeGreaterThan(4)
  expect([kept.size, clock.waiting]).toEqual([0, 0])
})
