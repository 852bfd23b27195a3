/*
 * Checks how missions are saved and listed, how one begins or is cancelled, and whether the names
 * of notes hold. The listing tests write missions straight into a new store and read them back
 * through the queries of kept.ts. The two tests of a beginning go through createMissions with a
 * mocked runner, so they see what was stored and no agent works. Missions are cast from partial
 * objects that carry little more than the columns and the tasks.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { isNoteName } from '#core/records/notes.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { type SettingKey, SETTINGS } from '#engine/settings/settings.ts'
import { openStore, type Store } from '#engine/store/store.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { loadMission, type Mission, missionsIn, missionsOf, missionsSince, saveMission } from './kept.ts'
import { createMissions } from './missions.ts'
import { noteOf } from './words.ts'

async function open() {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-missions-'))
  const store = await openStore({ folder, clock: createTestClock() })
  // The store stops before its folder is removed, since its files lie in there.
  onTestFinished(() => {
    store.stop()
    rmSync(folder, { recursive: true })
  })
  return store
}

// With a limit of 2, "paused" comes in by its status, whatever its date. "yesterday" has ended and
// is too old. Of the five of today the inner query takes the two with the highest n, "today 3" and
// "today 4", and the outer one lists all in ascending order.
it('lists the newest that have ended, and all that haven’t, however many there were today', async () => {
  const store = await open()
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

// Saved in the order old, new, newer, "of a", "of b". Without a conversation the second half of
// the union compares with null and matches nothing, so the folder alone counts. With "a" both
// halves give two each, and the outer limit cuts the union to the newest two, "of a" and "newer".
it('lists the newest of a folder, and with them those that a conversation leads from elsewhere', async () => {
  const store = await open()
  const save = (id: string, folder: string, thread: string) =>
    ({ id, status: 'completed', updated_at: '', thread, folder, runner: null, tasks: [] }) as unknown as Mission
  await store.write((sql) => {
    for (const id of ['old', 'new', 'newer']) saveMission(sql, save(id, '/work', 'a'))
    for (const thread of ['a', 'b']) saveMission(sql, save(`of ${thread}`, '/other', thread))
  })
  const listed = (thread: string | null) =>
    store.read((sql) => missionsIn(sql, { folder: '/work', thread }, 2)).map(({ id }) => id)
  expect([listed(null), listed('a')]).toEqual([
    ['newer', 'new'],
    ['of a', 'newer'],
  ])
})

/**
 * Settings that a test doesn't name fall back to their defaults.
 */
const begin = (store: Store, settings: Record<string, string> = {}) => {
  const value = (key: SettingKey) => settings[key] ?? SETTINGS[key].default
  const runner = { start: vi.fn() }
  const missions = createMissions({
    ...{
      store,
      runner,
      clock: createTestClock(),
      catalog: { forNewThreads: () => null, askedBy: () => null },
      settings: { value },
    },
    folder: '/work',
    log: () => {},
  })
  return { runner, missions }
}

// In both cases `enter` aborts the signal once it is called. In the first the signal is aborted
// earlier, as soon as `call` has handed back its promise.
it.each(['is written', 'begins'])('leaves nobody at work whose turn was stopped while the mission %s', async (when) => {
  const store = await open()
  const stop = new AbortController()
  const { missions, runner } = begin({ ...store, enter: () => stop.abort() })
  const called = missions.call({ threadId: 'a', turnId: 't', workspace: '/work', signal: stop.signal } as Turn, {
    name: 'Kites',
    agents: [{ name: 'One', brief: 'Fly' }],
  })
  if (when === 'is written') stop.abort()
  await called
  await vi.waitFor(() => {
    expect(store.read((sql) => missionsOf(sql, 'a')).map(({ status }) => status)).toEqual(['cancelled'])
  })
  expect(runner.start).not.toHaveBeenCalled()
})

// The mission has no conversation yet, so the start has to make one and write its id into the
// mission, from where the test loads it.
it('begins a conversation of its own as the person has new ones set', async () => {
  const store = await open()
  const { missions } = begin(store, { permission_posture: 'full_access' })
  const mission = { id: 'm', thread: null, folder: '/work', status: 'pending', labels: {}, name: 'Kites', tasks: [] }
  await store.write((sql) => saveMission(sql, { ...mission, runner: null, updated_at: '' } as unknown as Mission))
  await missions.start('m')
  const leader = store.read((sql) => loadThread(sql, loadMission(sql, 'm')!.thread!))
  expect(leader).toMatchObject({ title: 'Kites', permission_posture: 'full_access' })
})

it.each(['Login', 'Auth', 'Token refresh', 'Prüfer', '测试'])('has a note of “%s” that pages show', (name) => {
  const tasks = [{ id: 'a' }, { id: 'b' }]
  expect(noteOf({ name, id: 'b' }, tasks)).toSatisfy(isNoteName)
})
