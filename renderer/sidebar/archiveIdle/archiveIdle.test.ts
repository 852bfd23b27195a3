import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createTestClock } from '#core/clock.ts'
import type { ThreadListing } from '#core/engine/threads.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { writeRecord } from '#renderer/foundation/kept/records.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showsThread } from './keptThreads.ts'
import { runIdleArchive } from './runIdleArchive.ts'
import { setArchiveIdleDays } from './choice.ts'
import { selectIdleThreads } from './idleThreads.ts'

const dayMs = 86_400_000
const now = Date.UTC(2026, 5, 1)
const before = (ms: number) => new Date(now - ms).toISOString()
const old = { archived: false, updated_at: before(7 * dayMs), pending_attention_count: 0, latest_turn_status: null }

beforeEach(() => localStorage.clear())

test.each<[string, Partial<ThreadListing>, boolean]>([
  ['untouched for the whole time', {}, true],
  ['younger by a minute', { updated_at: before(7 * dayMs - 60_000) }, false],
  ['of an unknown age', { updated_at: null }, false],
  ['still at work', { latest_turn_status: 'in_progress' }, false],
  ['failed long ago', { latest_turn_status: 'failed' }, true],
  ['waiting for the person', { pending_attention_count: 1 }, false],
  ['of which nobody says whether it waits', { pending_attention_count: null }, false],
  ['unread', { unread: true }, false],
  ['made from another', { parent_thread_id: 'b' }, false],
  ['in the archive', { archived: true }, false],
])('a conversation %s', (_, more, isIdle) => {
  const listing = { id: 'a', ...old, ...more } as ThreadListing
  expect(selectIdleThreads([listing], { days: 7, now })).toHaveLength(isIdle ? 1 : 0)
})

function createEngine() {
  const world = createWorld()
  const folders: Record<string, object | null> = {}
  const asked: string[] = []
  const archived: string[] = []
  world.answer = (line, { body, path }) => {
    const id = /threads\/(\w+)$/.exec(path)?.[1]
    if (id && (body as { archived?: boolean })?.archived) {
      archived.push(id)
      return ok({ thread: {} })
    }
    if (line.startsWith('GET /v1/automations')) return ok([{ id: 'weekly', destination_thread_id: 'weekly' }])
    if (line.startsWith('GET /v1/triggers')) {
      return ok([{ trigger_id: 'a', fire_at: '', status: 'pending', destination_thread_id: 'later' }])
    }
    if (!line.startsWith('GET /v1/workspace/status')) return undefined
    const thread = new URLSearchParams(path.split('?')[1]).get('thread_id')!
    asked.push(thread)
    const status = folders[thread]
    return status ? ok(status) : refusal(410)
  }
  const run = (at = now) =>
    runIdleArchive({
      api: world.host as unknown as HostApi,
      refresh: async () => {},
      clock: createTestClock(at),
    })
  return { world, folders, asked, archived, run }
}

test('git says whether a folder holds unsaved work, once for each; what is open or unsent stays', async () => {
  const { world, folders, asked, archived, run } = createEngine()
  const add = (id: string, workspace?: string) => world.thread(id, { ...old, dirty: id === 'committed', workspace })
  folders['committed'] = { git_repo: true, staged: 0, unstaged: 0, untracked: 0 }
  folders['changed'] = { git_repo: true, staged: 0, unstaged: 1, untracked: 0 }
  folders['unsure'] = { git_repo: true, staged: 0, unstaged: 0, untracked: 0, status_unavailable: true }
  for (const id of ['twin', 'committed', 'changed', 'unsure', 'gone']) add(id, id === 'twin' ? '/committed' : `/${id}`)
  for (const id of ['plain', 'home', 'left', 'shown', 'closed', 'draft', 'queue', 'sent', 'weekly', 'later']) add(id)
  writePref('vuzez-home-2', 'home')
  writePref('workspace-view.["/other",null].active', 'left')
  onTestFinished(showsThread('shown'))
  showsThread('closed')()
  await writeRecord('draft:["ann","draft"]', { text: 'a' })
  await writeRecord('queue:[null,"queue"]', { items: [{}] })
  await writeRecord('queue:[null,"sent"]', { items: [], returned: [{}] })

  await run()
  expect(archived, 'never is the usual choice').toEqual([])
  setArchiveIdleDays(7)
  await run()
  expect(archived.toSorted()).toEqual(['closed', 'committed', 'gone', 'plain', 'sent', 'twin'])
  expect(asked.toSorted()).toEqual(['changed', 'committed', 'gone', 'unsure'])
})

test('there are six hours between two looks, and fifty conversations go at once', async () => {
  const { world, archived, run } = createEngine()
  for (let at = 0; at < 60; at++) world.thread(`t${at}`, old)
  setArchiveIdleDays(1)
  await Promise.all([run(), run()])
  await run(now + 21_599_999)
  expect(archived).toHaveLength(50)
  await run(now + 21_600_000)
  expect(archived).toHaveLength(100)
})
