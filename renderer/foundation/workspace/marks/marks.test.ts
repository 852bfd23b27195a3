/*
 * Checks that work on a folder starts once and that its mark goes away only when the outcome is
 * known. The tests share one record store: locks and claims write marks there, `lose` plants one
 * by hand, and later calls are judged by what is still in it. A fake host stands in for the
 * Engine, so the answer it gives decides whether a mark may go. Three things are covered in turn:
 * a job's mark, the run of setup commands that relies on it, and the claim on a worktree that is
 * being put away.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { JobOperation } from '#core/engine/jobs.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { deleteRecords, writeRecord } from '#renderer/foundation/kept/records.ts'
import { failed } from '#renderer/foundation/workspace/engineCall.ts'
import { runSetupCommands } from '#renderer/foundation/workspace/jobs/setup.ts'
import * as claims from './commandClaims.ts'
import * as intents from './jobIntents.ts'

// Several tests end with a mark still in place for store `s` and folder `/w`. Left there, it would
// make the next `withJobIntentLock` answer `started: false`.
beforeEach(async () => {
  await deleteRecords('job-intent:', 'workspace-command:')
})

const intent = { key: 'k', threadId: 't', workspace: '/w', purpose: 'setup' } as const
const print = 'a'.repeat(64)
const read = () => intents.readJobIntent('s', '/w')

/** A page that has begun a job and is lost: its lock is free again, and its mark is still there. */
const lose = (mark: object) => writeRecord('job-intent:["s","/w"]', mark)

describe('a job’s mark', () => {
  it('keeps others out of the folder, and stays until it is taken away', async () => {
    const told = await intents.withJobIntentLock('s', intent, async (bind) => {
      // Asked from inside the holder's own callback, so this call must answer at once. If it
      // waited for the lock, the callback would wait for itself and never end.
      const other = intents.withJobIntentLock('s', { ...intent, key: 'k2' }, async () => 'ran')
      expect(await other).toEqual({ started: false })
      // The order counts, as the three run one after the other on the same mark. The capitals are
      // refused without using the mark up, the first good print is kept, and a different one after
      // it is refused.
      expect([await bind('A'.repeat(64)), await bind(print), await bind('b'.repeat(64))]).toEqual([false, true, false])
      return 'done'
    })
    expect(told).toEqual({ started: true, value: 'done' })
    // The callback has returned and the lock is free by now, so what refuses the second key here
    // is the mark alone.
    expect(await intents.withJobIntentLock('s', { ...intent, key: 'k2' }, async () => 'ran')).toEqual({
      started: false,
    })
    expect(await intents.jobIntentOfThread('s', 't')).toEqual({ ...intent, fingerprint: print })
    expect([await intents.readJobIntent('other', '/w'), await intents.jobIntentOfThread('other', 't')]).toEqual([
      null,
      null,
    ])
    // Clearing goes by the key as well as the folder: `k2` can't take away what `k` has put there.
    await intents.clearJobIntent('s', { ...intent, key: 'k2' })
    expect(await read()).not.toBeNull()
    await intents.clearJobIntent('s', intent)
    expect(await read()).toBeNull()
  })

  it('counts when nobody can read it', async () => {
    // The record lies under `/w` but names `/else`. Such a contradiction reads as `unavailable`
    // and not as null, and so still keeps a new job out.
    await lose({ ...intent, workspace: '/else' })
    expect(await read()).toBe('unavailable')
    expect(await intents.withJobIntentLock('s', intent, async () => 1)).toEqual({ started: false })
  })

  const operation = {
    ...{ id: 'k', store_id: 's', thread_id: 't', workspace: '/w', cwd: '/w', purpose: 'setup', job_id: 'j' },
    ...{ created_at_ms: 1, updated_at_ms: 1, status: 'unknown', job_status: null, exit_code: null },
  } as JobOperation
  const over = { ...operation, status: 'completed', job_status: 'Completed', exit_code: 0 } as JobOperation
  // The fingerprint told is `print` in every case, so a mark bound to another one does not match
  // it.
  const told = (one: JobOperation) => ok({ operation: one, job: null, request_fingerprint: print })

  // The columns are what the mark has beyond `intent`, the host's answer, the operations already
  // listed, and whether the mark goes. A mark without a fingerprint goes even on a 500, while one
  // with a fingerprint needs a 404, or a finished operation that matches it and is in the list.
  it.each([
    ['nothing was sent', {}, refusal(500), [], true],
    ['it never arrived', { fingerprint: print }, refusal(404), [], true],
    ['nobody can say', { fingerprint: print }, refusal(500), [], false],
    ['it isn’t listed yet', { fingerprint: print }, told(over), [], false],
    ['it is listed', { fingerprint: print }, told(over), [over], true],
    ['another has its key', { fingerprint: 'b'.repeat(64) }, told(over), [over], false],
    ['nobody knows how it went', { fingerprint: print }, told(operation), [operation], false],
  ])('of a lost page goes or stays when %s', async (_, more, answer, listed, isGone) => {
    const mark = { ...intent, ...more }
    await lose(mark)
    const { host } = createFakeHost(() => answer)
    expect(await intents.reconcileJobIntent(host, 's', mark, listed)).toBe(isGone)
    expect(await read()).toEqual(isGone ? null : mark)
  })

  it('isn’t taken from a page that is still at it', async () => {
    const { host } = createFakeHost()
    // The same mark without a fingerprint goes in the first row of the table above. Here the lock
    // is still held while the question is asked, and that alone keeps it.
    await intents.withJobIntentLock('s', intent, async () => {
      expect(await intents.reconcileJobIntent(host, 's', intent, [])).toBe(false)
    })
    expect(await read()).toEqual(intent)
  })
})

it('runs setup commands one after the other until one fails, and leaves a mark only where nobody knows', async () => {
  const ran: string[] = []
  // What `bad` has is laid over a normal answer, so the call itself succeeds and the command
  // fails. What `lost` has replaces the whole answer, as the call itself failed.
  const ends: Record<string, object> = {
    bad: { status: 'Failed', exitCode: 2, stdout: 'x'.repeat(5000), stderr: 'why' },
    lost: { ...failed(0, 'job_timeout'), operationKey: 'k' },
  }
  const run = (...commands: string[]) =>
    runSetupCommands({
      ...{ host: createFakeHost().host, storeId: 's', threadId: 't', workspace: '/w', env: {}, commands },
      ...{ isAlive: () => true, isSameScope: () => true, recoveryMessage: 'busy' },
      execute: async (_host, _thread, command) => {
        ran.push(command)
        const value = { status: 'Completed', exitCode: 0, operation: { status: 'completed' }, ...ends[command] }
        return (command === 'lost' ? ends.lost : { ok: true, value }) as never
      },
    })
  expect(await run('a', 'b')).toEqual({ kind: 'ok' })
  // The log is the last 4000 characters of both outputs: 3996 of the 5000 x, one line break and
  // the three letters of `why`. `c` is not run after the failure.
  expect(await run('bad', 'c')).toEqual({ kind: 'failed', log: `${'x'.repeat(3996)}\nwhy` })
  expect(await run('lost')).toEqual({ kind: 'unconfirmed', jobId: null })
  // The mark that `lost` left is still there, so `d` is refused with the recovery message and is
  // missing from `ran` below.
  expect(await run('d')).toEqual({ kind: 'refused', message: 'busy' })
  expect(ran).toEqual(['a', 'b', 'bad', 'lost'])
})

describe('putting a worktree away', () => {
  const folder = '/r/.ridavuz/worktrees/a'

  /** An Engine with the conversation, and a host that looks at the folder. */
  function world({ archived = false, preview = {}, store = 's', refuses = false } = {}) {
    // The slash at the end differs from `folder` on purpose: both spellings must count as one
    // folder.
    const thread = { id: 't', archived, workspace: `${folder}/` }
    const fake = createFakeHost(({ method }, line) => {
      if (line.includes('runtime/info'))
        return ok({ capabilities: { job_operations: true }, job_operation_store_id: store })
      if (method === 'PATCH' && refuses) return refusal(409)
      // The change is made on the shared `thread`, so later answers show it and the test can look
      // at it afterwards.
      if (method === 'PATCH') thread.archived = true
      return ok({ thread })
    })
    // `preview` is spread last, so a key given as undefined also replaces the default:
    // `registered` is then no longer false.
    const gone = { kind: 'missing', path: folder, registered: false, ...preview }
    const more = { state: async () => ({ workspace: '/r' }), worktrees: { preview: async () => gone } }
    return { host: { ...fake.host, ...more } as unknown as HostApi, thread }
  }
  const cleanup = { threadId: 't', workspace: folder, token: 's' }

  it('is claimed once for a folder and for a conversation', async () => {
    expect(await claims.claimWorkspaceCommand('t', folder, 's')).toBe(true)
    expect(await claims.claimWorkspaceCommand('t2', folder, 's')).toBe(false)
    expect(await claims.claimWorkspaceCommand('t', '/other', 's')).toBe(false)
    expect(await claims.isWorkspaceCommandClaimed('t', `${folder}/`)).toBe(true)
    expect(await claims.isWorkspaceBeingPutAway(folder)).toBe(true)
    // A release has to bring the same third value as the claim; with `other` the claim stays.
    expect(await claims.releaseWorkspaceCommand('t', folder, 'other')).toBe(false)
    expect(await claims.hasWorkspaceCommand('t')).toBe(true)
    expect(await claims.releaseWorkspaceCommand('t', folder, 's')).toBe(true)
    expect(await claims.hasWorkspaceCommand('t')).toBe(false)
  })

  it.each<[string, Parameters<typeof world>[0], Partial<claims.Cleanup>, boolean]>([
    ['the folder is gone', {}, {}, true],
    ['whoever asks has seen it go', { preview: { kind: 'ready' } }, { removed: true }, true],
    ['git still lists it', { preview: { registered: undefined } }, {}, false],
    ['another Engine answers', { store: 'x' }, {}, false],
    ['the conversation stays', { refuses: true }, {}, false],
    ['it is archived already', { archived: true, refuses: true }, {}, true],
    ['it is back from the archive', {}, { restored: true }, true],
    ['it isn’t back yet', { archived: true }, { restored: true }, false],
    ['nobody wants it any more', {}, { isCurrent: () => false }, false],
  ])('when %s', async (_, how, more, isDone) => {
    await claims.claimWorkspaceCommand('t', folder, 's')
    const { host, thread } = world(how)
    expect(await claims.completeWorktreeCleanup(host, { ...cleanup, ...more })).toBe(isDone)
    expect(await claims.hasWorkspaceCommand('t')).toBe(!isDone)
    // A conversation archived from the start stays so. Otherwise it is archived just when the
    // cleanup is done and was not for a restored one: `refuses` gives false, and so does
    // `restored`.
    expect(thread.archived).toBe(how?.archived ?? (isDone && !more.restored))
  })
})
