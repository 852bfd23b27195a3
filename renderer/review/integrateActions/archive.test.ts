/*
 * Plays the end of a worktree's life against a fake host whose folder, terminals and ignored files
 * each case sets through `world`. The first table lets `finishArchive` pick up at different stages
 * and checks that folder and conversation are put away together or both stay. The second checks
 * that `archiveWorktree` posts nothing while something would be lost. Both read the result from
 * the `thread` and `state` objects that the fake changes.
 */
import { beforeEach, expect, it } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createFakeHost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { deleteRecords } from '#renderer/foundation/kept/records.ts'
import { claimWorkspaceCommand, hasWorkspaceCommand } from '#renderer/foundation/workspace/marks/commandClaims.ts'
import { fill, unsavedFiles } from '#renderer/foundation/slots.ts'
import { archiveWorktree, finishArchive } from './archive.ts'
import type { Site } from './site.ts'

const folder = '/r/.ridavuz/worktrees/a'

// Marks are kept outside the test's own objects. One left by an earlier case would be found by
// `claimOfThread` for the same thread.
beforeEach(() => deleteRecords('workspace-command:'))

interface World {
  /** The worktree's folder. */
  there?: boolean
  /**
   * Removal is refused with a 409 that names `a.txt`, and the folder stays.
   */
  dirty?: boolean
  ignored?: string[]
  /** In whose terminal something runs there. */
  runs?: 'person' | 'agent'
}

function world({ there = true, dirty = false, ignored = [], runs }: World) {
  const thread = { id: 't', archived: false, workspace: folder }
  const state = { there }
  // The branches are tried from top to bottom by parts of the request line, and what none of them
  // takes is answered with the thread.
  const fake = createFakeHost(({ method }, line) => {
    if (line.includes('runtime/info')) {
      // The same id as the `storeId` in the tests: `archiveWorktree` compares the two before it
      // claims the folder.
      return ok({ capabilities: { job_operations: true }, job_operation_store_id: 's' })
    }
    if (line.includes('terminals/running')) {
      // The agent's terminals are listed by this request, the person's are asked of
      // `terminal.isBusy` below, so `runs` feeds two separate paths.
      return ok({ terminals: runs === 'agent' ? [{ terminal_id: 't', name: 'Agent', folders: [folder] }] : [] })
    }
    // One answer with both lists serves every request that starts this way. They are empty, so
    // `jobsProblem` has nothing to report.
    if (line.startsWith('GET /v1/job')) return ok({ jobs: [], operations: [] })
    if (line.includes('worktrees/ignored')) return ok({ files: ignored })
    if (line.includes('worktrees/remove')) {
      if (dirty) return { status: 409, body: { error: { code: 'worktree_dirty', message: '' }, files: ['a.txt'] } }
      state.there = false
      return ok({ ok: true, path: folder, branch: 'a' })
    }
    if (method === 'PATCH') thread.archived = true
    return ok({ thread })
  })
  // Follows `state.there`, so a folder that was removed during the test is missing from then on.
  const preview = async () => (state.there ? { kind: 'ready' } : { kind: 'missing', path: folder, registered: false })
  const terminal = { isBusy: async (path: string) => runs === 'person' && path === folder }
  const more = { state: async () => ({ workspace: '/r', account: { person: null } }), worktrees: { preview }, terminal }
  return { api: { ...fake.host, ...more } as unknown as HostApi, fake, thread, state }
}

const inTerminal = 'A command is still running in this folder. Let it finish or stop it, then try again.'

it.each<[string, World, { isMarked: boolean; why: string | null }]>([
  ['after the script', {}, { isMarked: false, why: null }],
  ['before the folder went', {}, { isMarked: true, why: null }],
  ['after it', { there: false }, { isMarked: true, why: null }],
  ['and somebody has worked there since', { dirty: true }, { isMarked: true, why: 'a.txt' }],
  ['and a program runs in a terminal there', { runs: 'person' }, { isMarked: true, why: inTerminal }],
  ['and one runs in the agent’s terminal', { runs: 'agent' }, { isMarked: true, why: inTerminal }],
])('puts a folder away whose page was lost %s', async (_, how, { isMarked, why }) => {
  // Without a mark, `finishArchive` has to claim the folder itself, from the path it is given.
  if (isMarked) await claimWorkspaceCommand('t', folder, 's')
  const { api, thread, state } = world(how)
  const left = await finishArchive({ api, threadId: 't', storeId: 's', isHere: () => true }, folder)
  // Null stays null. A refusal with files shows them as its detail, `a.txt` here, while a busy
  // terminal has only its text.
  expect(left && (left.detail ?? left.text)).toBe(why)
  const isDone = why === null
  // Finished means archived and gone, `[true, false]`; held up means neither, `[false, true]`.
  expect([thread.archived, state.there]).toEqual([isDone, !isDone])
  // What the person does next isn't held up.
  expect(await hasWorkspaceCommand('t')).toBe(false)
})

it.each<[string, World, string[], string]>([
  ['a program in a terminal', { runs: 'person' }, [], inTerminal],
  ['words that nobody has saved', {}, ['a.ts'], 'a.ts · Not saved yet'],
  ['files that git ignores, and that nobody was told of', { ignored: ['.env'] }, [], '.env'],
])('begins nothing where %s would be lost', async (_, how, unsaved, why) => {
  fill(unsavedFiles, async () => unsaved)
  const { api, fake, state } = world(how)
  const site = { api, threadId: 't', storeId: 's', tree: { path: folder }, isHere: () => true } as unknown as Site
  // A script is given on purpose: with no POST at all, neither it nor the removal was sent.
  const left = await archiveWorktree(site, 'echo over')
  expect(left && (left.detail ?? left.text)).toBe(why)
  expect([state.there, fake.asked('POST')]).toEqual([true, []])
})
