import { beforeEach, expect, it } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createFakeHost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { deleteRecords } from '#renderer/foundation/kept/records.ts'
import { claimWorkspaceCommand, hasWorkspaceCommand } from '#renderer/foundation/workspace/marks/commandClaims.ts'
import { finishArchive } from './archive.ts'

const folder = '/r/.ridavuz/worktrees/a'

beforeEach(() => deleteRecords('workspace-command:'))

/** `there`: the worktree's folder. */
function world({ there = true, dirty = false }) {
  const thread = { id: 't', archived: false, workspace: folder }
  const state = { there }
  const fake = createFakeHost(({ method }, line) => {
    if (line.includes('runtime/info')) {
      return ok({ capabilities: { job_operations: true }, job_operation_store_id: 's' })
    }
    if (line.includes('worktrees/remove')) {
      if (dirty) return { status: 409, body: { error: { code: 'worktree_dirty', message: '' }, files: ['a.txt'] } }
      state.there = false
      return ok({ ok: true, path: folder, branch: 'a' })
    }
    if (method === 'PATCH') thread.archived = true
    return ok({ thread })
  })
  const preview = async () => (state.there ? { kind: 'ready' } : { kind: 'missing', path: folder, registered: false })
  const more = { state: async () => ({ workspace: '/r' }), worktrees: { preview } }
  return { api: { ...fake.host, ...more } as unknown as HostApi, thread, state }
}

it.each<[string, Parameters<typeof world>[0], { isMarked: boolean; isDone: boolean }]>([
  ['after the script', {}, { isMarked: false, isDone: true }],
  ['before the folder went', {}, { isMarked: true, isDone: true }],
  ['after it', { there: false }, { isMarked: true, isDone: true }],
  ['and somebody has worked there since', { dirty: true }, { isMarked: true, isDone: false }],
])('puts a folder away whose page was lost %s', async (_, how, { isMarked, isDone }) => {
  if (isMarked) await claimWorkspaceCommand('t', folder, 's')
  const { api, thread, state } = world(how)
  const left = await finishArchive({ api, threadId: 't', storeId: 's', isHere: () => true }, folder)
  expect(left?.detail ?? null).toBe(isDone ? null : 'a.txt')
  expect([thread.archived, state.there]).toEqual([isDone, !isDone])
  // What the person does next isn't held up.
  expect(await hasWorkspaceCommand('t')).toBe(false)
})
