import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { openStore } from '#engine/store/store.ts'
import { type Mission, missionsSince, saveMission } from './kept.ts'

it('lists the newest that have ended, and all that haven’t, however many there were today', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-missions-'))
  const store = await openStore({ folder, clock: createTestClock() })
  onTestFinished(() => {
    store.stop()
    rmSync(folder, { recursive: true })
  })
  const save = (id: string, status: Mission['status'], updated_at: string) =>
    ({ id, status, updated_at, thread: 'a', folder: '/work', runner: null, tasks: [] }) as unknown as Mission
  await store.write((sql) => {
    saveMission(sql, save('paused', 'paused', '2026-01-01'))
    saveMission(sql, save('yesterday', 'completed', '2026-01-01'))
    for (let at = 0; at < 5; at++) saveMission(sql, save(`today ${at}`, 'completed', '2026-01-02'))
  })
  const listed = store.read((sql) => missionsSince(sql, '2026-01-02', 2)).map(({ id }) => id)
  expect(listed).toEqual(['paused', 'today 3', 'today 4'])
})
