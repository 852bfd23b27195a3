/*
 * Runs the actions of `threads` and `leaveWorktree` against a fake host that gives prepared
 * answers, and checks both what they return and which requests they send. Most cases queue their
 * answers with `answering`, so the order of the answers has to match the order of the requests
 * that an action makes. The worktree cases answer by the kind of request instead, or stand in for
 * the window's own calls.
 */
import { describe, expect, it } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { RequestResult } from '#core/records/requests.ts'
import type { WorktreeEntry } from '#core/records/worktrees.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { threads } from './threads.ts'
import { leaveWorktree } from './worktrees.ts'

/** Answers in this order; null is a call that fails. */
function answering(...answers: (RequestResult | null)[]) {
  // An empty queue rejects as well, so `answering()` makes a host on which each call fails.
  return createFakeHost(() => answers.shift() ?? Promise.reject(new Error('gone')))
}

it('turns a call that fails into its answer', async () => {
  const { host } = answering()
  const all = [
    threads.patchThread(host, 'a', {}),
    threads.makeRoom(host, 'a'),
    threads.stopThread(host, 'a'),
    threads.deleteThread(host, 'a'),
    threads.forkThread(host, 'a'),
    threads.freshStart(host, 'a'),
    threads.editFrom(host, 'a', 't'),
    threads.markThreadsRead(host, ['a', 'a', 'b']),
  ]
  // 'a' was given twice but is listed once, because `markThreadsRead` drops duplicates before it
  // starts.
  expect(await Promise.all(all)).toEqual([false, false, false, null, null, null, null, ['a', 'b']])
})

const picture = { mime: 'image/png', dataBase64: 'AAAA' } as const

// The id inside `thread` wins over the one at the top, the text is trimmed, and text that is only
// blanks becomes null. An entry that isn't a picture is dropped without losing the others. Without
// an id there is no conversation, whatever text came along.
it.each([
  [
    {
      id: 'top',
      thread: { id: 'new' },
      original_user_text: ' hi\n',
      original_user_images: [picture, { mime: 'text/html' }],
    },
    { id: 'new', text: 'hi', images: [picture] },
  ],
  [
    { id: 'top', original_user_text: ' ' },
    { id: 'top', text: null, images: [] },
  ],
  [{ original_user_text: 'hi' }, null],
])('reads the new conversation of %j', async (body, made) => {
  expect(await threads.editFrom(answering(ok(body)).host, 'a', 't')).toEqual(made)
})

it('starts afresh with the settings that are there, under one key', async () => {
  const old = { thread: { id: 'a', title: 'Old', model: 'm', mode: null, allow_shell: false } }
  // The third answer has the right body but status 204. `freshStart` goes on only from a 200, so
  // it stops there without a second POST, which makes three requests in all.
  const { host, sent } = answering(ok(old), ok({ id: 'new' }), ok(old, 204))
  expect(await threads.freshStart(host, 'a')).toEqual({ id: 'new', text: null, images: [] })
  // `title` isn't among the settings taken over, and a null `mode` counts as absent, while
  // `allow_shell: false` has to survive. The key in the body must equal the one the request itself
  // carries.
  expect(sent[1]?.body).toEqual({ model: 'm', allow_shell: false, operation_key: sent[1]?.operationKey })
  expect(await threads.freshStart(host, 'a')).toBeNull()
  expect(sent).toHaveLength(3)
})

const turns = Object.entries({ a: 'completed', b: 'queued', c: 'running' }).map(([id, status]) => ({ id, status }))

// Both 'b' and 'c' are under way, and the last one is stopped. An `active_turn_id` goes before the
// list, even if no listed turn has that id. With only the completed turn left, no second request
// is sent.
it.each([
  [{ turns }, 'c'],
  [{ turns, thread: { active_turn_id: 'x' } }, 'x'],
  [{ turns: turns.slice(0, 1) }, null],
])('stops the turn that is under way in %j', async (body, turn) => {
  const { host, sent } = answering(ok(body), ok())
  expect(await threads.stopThread(host, 'th')).toBe(turn !== null)
  expect(sent[1]?.path).toBe(turn ? `/v1/threads/th/turns/${turn}/interrupt` : undefined)
})

describe('a rewind', () => {
  // Each rewind asks for the capabilities first, so this answer leads every queue.
  const able = ok({ capabilities: { thread_patch_undo_turn_id: true } })
  const preview = { turn_ids: ['t', 'u'], paths: ['a.ts'], summary: null }
  const restored = { id: 'new', patch_result: { files_restored: true, summary: 'One file' } }

  it.each([
    [[able, ok(preview)], { kind: 'ready', preview }],
    [[able, ok({ ...preview, turn_ids: ['u'] })], { kind: 'refused', message: null, code: null }],
    [[ok({ capabilities: {} })], { kind: 'unavailable' }],
  ])('is previewed: %#', async (answers, outcome) => {
    expect(await threads.previewFileRewind(answering(...answers).host, 'a', 't')).toMatchObject(outcome)
  })

  // The same bare `{ id: 'new' }` is 'uncertain' with a preview, for want of a `patch_result`, and
  // 'done' without one. A failed call and a 500 are 'uncertain' too; only the 409 is a clear
  // refusal, and keeps its code and message.
  it.each([
    [preview, ok(restored), { kind: 'done', summary: 'One file' }],
    [preview, ok({ id: 'new' }), { kind: 'uncertain' }],
    [null, ok({ id: 'new' }), { kind: 'done', summary: null }],
    [preview, null, { kind: 'uncertain' }],
    [preview, refusal(500), { kind: 'uncertain' }],
    [preview, refusal(409, 'changed', 'No.'), { kind: 'refused', code: 'changed', message: 'No.' }],
  ])('is done, refused or uncertain: %#', async (given, answer, outcome) => {
    expect(await threads.rewindFiles(answering(able, answer).host, 'a', 't', given, () => true)).toMatchObject(outcome)
  })

  it('is not sent when it is no longer wanted', async () => {
    const { host, asked } = answering(able, ok(restored))
    expect((await threads.rewindFiles(host, 'a', 't', preview, () => false)).kind).toBe('unavailable')
    expect(asked('POST')).toEqual([])
  })
})

describe('a worktree', () => {
  // Row 'b' is archived, so it doesn't hold the folder until `back` says it was taken out again;
  // ignoring 'b' frees the folder once more. Its path still matches '/w', as slashes of both kinds
  // are cut from the end.
  it('is in use while another conversation that stays works there', () => {
    const rows = [
      { id: 'a', workspace: '/w' },
      { id: 'b', workspace: '/w\\/', archived: true },
    ]
    const back = new Map([['b', false]])
    expect(threads.hasOtherActiveThreadInWorktree(rows, 'a', '/w')).toBe(false)
    expect(threads.hasOtherActiveThreadInWorktree(rows, 'a', '/w', back)).toBe(true)
    expect(threads.hasOtherActiveThreadInWorktree(rows, 'a', '/w', back, new Set(['b']))).toBe(false)
  })

  it('is only found and removed when it is ours to remove', async () => {
    const ours: WorktreeEntry = {
      path: '/w/',
      branch: 'b',
      head: null,
      main: false,
      managed: true,
      locked: false,
      prunable: false,
    }
    const others = [{ main: true }, { managed: false }, { locked: true }].map((flaw) => ({ ...ours, ...flaw }))
    // All five share one path, and `ours` comes last, so the search has to pass over the main,
    // unmanaged, locked and prunable ones to reach it.
    const worktrees = [...others, { ...ours, prunable: true }, ours]
    const { host } = createFakeHost((_, line) =>
      line.startsWith('GET') ? ok({ repository: '/r', worktrees }) : refusal(409, 'worktree_dirty'),
    )
    expect(await threads.findLinkedWorktreeForThread(host, null, '/w')).toEqual(ours)
    // The first three are turned down before any request, hence `dirty: false`. Only `ours` gets
    // as far as the host, whose 'worktree_dirty' makes it true.
    for (const worktree of [...others, ours]) {
      const result = await threads.cleanupLinkedWorktree(host, worktree, null)
      expect(result).toEqual({ ok: false, dirty: worktree === ours, ignored: [], message: null })
    }
  })

  // Only a window that is in the removed copy itself moves to the repository. One in a sibling
  // copy, or in the repository already, stays where it is.
  it.each([
    ['/r/.ridavuz/worktrees/a', ['/r']],
    ['/r/.ridavuz/worktrees/b', []],
    ['/r', []],
  ])('that is gone takes a window in %s to %j', async (workspace, expected) => {
    const opened: string[] = []
    // `push` returns the new length, so this notes the path and answers true in one step.
    const openFolder = async (path: string) => opened.push(path) > 0
    await leaveWorktree(
      { state: async () => ({ workspace }), openFolder } as unknown as HostApi,
      '/r/.ridavuz/worktrees/a',
    )
    expect(opened).toEqual(expected)
  })
})
