/*
 * Checks how a turn's file changes are found, told and taken back. The first tests call the plain
 * functions with made-up items and records: which calls count, when a record is asked for again,
 * and how several records become one list. The later ones draw the view of one call and the card
 * of its turn side by side, over a world that answers for the Engine. `open` reads its answers at
 * each request, so a test can alter them between two clicks.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { CallChanges } from '#core/engine/git.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, message } from '#renderer/foundation/state/testing/world.ts'
import type { ThreadApproval } from '#renderer/foundation/thread/types.ts'
import { readReviewPlace } from '#renderer/shell/stores/review.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { call } from '#renderer/transcript/tools/testing/cards.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { captureCallChanges } from './captures.ts'
import { cutHunks } from './DiffHunkList.tsx'
import { ToolChangesView } from './ToolChangesView.tsx'
import { TurnChangesCard } from './TurnChangesCard.tsx'
import { collectTurnCalls, deniedCallIds } from './turnCalls.ts'
import { turnChangesOf } from './turnChanges.ts'
import { totalsOf, summarizeTurnWrites } from './writes.ts'

type File = CallChanges['files'][number]

const file = (path: string, more: Partial<File> = {}): File => ({ path, added: 1, removed: 0, ...more }) as File
const captured = (...files: File[]): CallChanges => ({ state: 'captured', reason: null, files, truncated: false })
/**
 * The spread comes first, so that state and reason replace those of the captured record, while its
 * empty files stay.
 */
const unavailable = (reason: string | null): CallChanges => ({ ...captured(), state: 'unavailable', reason })
/**
 * Without this id a call can't be asked about, and `collectTurnCalls` can only raise one of its
 * two flags.
 */
const ref = (id: string) => ({ metadata: { tool_use_id: id } })

// `run` and `edit` share the id 'a', so they become one entry, and it is a write because one of
// them is. 'no' drops out as denied, and the reading call because it can't change files. In the
// second list the two calls without an id leave no entry: the mail tool sets hasOthers, the edit
// sets missesWrite.
test('the calls of a turn are those that may have written, and ran', () => {
  const calls = (...items: ReturnType<typeof call>[]) => collectTurnCalls(items, 't', new Set(['no']))
  const run = call('exec_shell', {}, ref('a'))
  const edit = call('edit_file', {}, ref('a'))
  const other = call('mcp_mail_send', {}, ref('m'))
  expect(calls(run, edit, call('exec_shell', {}, ref('no')), call('read_file', {}, ref('r')))).toEqual({
    ...{ calls: [{ turn: 't', call: 'a', isWrite: true }], hasOthers: false, missesWrite: false },
  })
  // A tool of others can have written too.
  expect(calls(other, call('mcp_mail_send'), call('edit_file'))).toEqual({
    ...{ calls: [{ turn: 't', call: 'm', isWrite: false }], hasOthers: true, missesWrite: true },
  })
})

// 'ran' lands in both sets, once allowed and once cancelled, and the allowed one wins. Only 'no'
// is left.
test('a call that was allowed has run, whatever else it asked for', () => {
  const asked = (id: string, toolCallId: string, state: ThreadApproval['state'], outcome: string | null = null) =>
    [id, { id, toolCallId, state, outcome } as ThreadApproval] as const
  const approvals = [asked('1', 'ran', 'allowed'), asked('2', 'ran', 'closed', 'cancelled'), asked('3', 'no', 'denied')]
  expect([...deniedCallIds(new Map(approvals))]).toEqual(['no'])
})

// Each row names just the fields that matter to it, since `toMatchObject` ignores the rest. The
// two rows without bounds differ in isWrite alone: for a command the list is merely uncertain, for
// a write it is incomplete too.
test.each<[string, boolean, CallChanges | null, object]>([
  ['all is known', true, captured(file('a')), { pending: false, incomplete: false, uncertain: false }],
  ['one is asked for', true, null, { pending: true, incomplete: false, uncertain: true, canRetry: false }],
  ['a command had no bounds', false, unavailable('call_not_bounded'), { incomplete: false, uncertain: true }],
  ['nor had a write', true, unavailable('call_not_bounded'), { incomplete: true, uncertain: true }],
  ['one can’t be read', false, unavailable('unread'), { incomplete: true, canRetry: true }],
  ['there are more files', true, { ...captured(file('a')), truncated: true }, { incomplete: true }],
])('what a turn has changed when %s', (_, isWrite, changes, expected) => {
  // Calls and records are matched by their position, so one call needs exactly one record.
  const calls = [{ turn: 't', call: 'c', isWrite }]
  expect(turnChangesOf({ calls, hasOthers: false, missesWrite: false }, [changes], '/work')).toMatchObject(expected)
})

// Both are asked for in the first round. After 60 seconds the refused one, kept as unread, is
// older than the 15 seconds it is held for and is asked for again. The mixed one is settled by its
// reason, however old it is. That makes three requests.
test('of a call that can’t be told from others nobody asks again and again', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const answers = { mixed: ok(unavailable('call_not_bounded')), late: refusal(404) }
  // Captures are remembered by host, so a new host starts with nothing known.
  const { host, sent } = createFakeHost(({ path }) => answers[path.includes('mixed') ? 'mixed' : 'late'])
  const calls = Object.keys(answers).map((call) => ({ turn: 't', call }))
  for (const _ of [1, 2]) {
    await captureCallChanges(host, 'thread', calls)
    vi.advanceTimersByTime(60_000)
  }
  expect(sent.map(({ path }) => /calls\/(\w+)/.exec(path)![1])).toEqual(['mixed', 'late', 'late'])
})

// The records of 'a' add up to 1 + 1 added and 0 + 3 removed, and their patches are joined by a
// line break. It stays before 'b', because a Map keeps the place of the first entry.
test('a file that was changed twice stands once', () => {
  const calls = ['a', 'b'].map((call) => ({ turn: 't', call, isWrite: true }))
  const both = [captured(file('a', { diff: '1' })), captured(file('b'), file('a', { diff: '2', removed: 3 }))]
  const { files } = turnChangesOf({ calls, hasOthers: false, missesWrite: false }, both, null)
  expect(files).toMatchObject([{ path: 'a', added: 2, removed: 3, patch: '1\n2' }, { path: 'b' }])

  const writes = ['1', '2'].map((id) =>
    call('edit_file', { path: 'src\\a.ts', old_string: 'a', new_string: 'b' }, ref(id)),
  )
  // The same item twice is one call, so its counts stay. Below, two calls with different ids write
  // the same file: the second sets the counts to null, and one null makes the total null.
  const written = summarizeTurnWrites([writes[0]!, writes[0]!], null)
  expect([written, totalsOf(written)]).toMatchObject([[{ path: 'src/a.ts', added: 1 }], { added: 1, removed: 1 }])
  expect(totalsOf(summarizeTurnWrites(writes, null))).toEqual({ added: null, removed: null })
})

// The hunk of 200 lines stays whole, the one of 5000 keeps 100, which makes 300 together. Nothing
// is left for the third, so it goes entirely rather than stand there empty.
test('of a long patch only the beginning is drawn, and no hunk without a line', () => {
  const hunk = (length: number) => ({
    ...{ oldStart: 1, oldCount: 0, newStart: 1, header: '' },
    lines: Array.from({ length }, () => ({ type: '+' as const, text: '' })),
  })
  expect(cutHunks([hunk(200), hunk(5000), hunk(1)]).map(({ lines }) => lines.length)).toEqual([200, 100])
})

const patch = '@@ -1,2 +1,2 @@\n one\n-two\n+2'
/**
 * `canRevert` needs both the snapshot id and the revision here, as the file wasn't deleted. The
 * counts agree with the patch: one line out, one in.
 */
const changed = file('src/a.ts', { removed: 1, diff: patch, revision: 'f00', restore_snapshot_id: 'call.0' })

/**
 * The ids must be those that `open` gives to the thread, the item and its turn.
 */
function Parts({ api }: { api: HostApi }) {
  useOpened('t')
  const given = { api, threadId: 't', turnId: 'turn' }
  return (
    <>
      <ToolChangesView {...given} toolUseId="call" />
      <TurnChangesCard {...given} />
    </>
  )
}

async function open(answers: Record<string, CallChanges | null>) {
  const world = createWorld()
  const edit = { ...call('edit_file', { path: 'src/a.ts' }, ref('call')), turn_id: 'turn' }
  world.thread('t', {}, [message('m', 'Go'), { ...edit }])
  const reverts: RequestEnvelope[] = []
  let hasMoved = false
  world.answer = (line, request) => {
    const id = /calls\/(\w+)\/changes/.exec(line)?.[1]
    // Null, or a call that isn't listed, fails with 500. The capture is then kept as unread, which
    // can be retried.
    if (id) return answers[id] ? ok(answers[id]) : refusal(500)
    if (!line.includes('file-revert')) return undefined
    // Noted before it is answered, so refused requests are in the list too.
    reverts.push(request)
    return hasMoved ? { status: 409, body: { error: { message: 'src/a.ts has changed since.' } } } : ok({})
  }
  showInWindow(<Parts api={world.host as never} />, { world })
  await world.settle()
  return {
    reverts,
    personWrites: () => {
      hasMoved = true
    },
  }
}

// The hash that is sent comes from the revision 'f00'. After `personWrites` the same click gets a
// 409, and the Engine's own sentence is shown instead of the general text.
test('one file goes back to what it was, unless the person has changed it since', async () => {
  const { reverts, personWrites } = await open({ call: captured(changed) })
  const discard = page.getByRole('button', { name: 'Discard · src/a.ts' })
  await discard.click()
  await expect.element(page.getByText('Restored')).toBeVisible()
  expect(reverts[0]!.body).toEqual({ path: 'src/a.ts', snapshot_id: 'call.0', expected_hash: 'sha256:f00' })
  personWrites()
  await discard.click()
  await expect.element(page.getByText('src/a.ts has changed since.')).toBeVisible()
})

test('the card counts, and leads to the review of what the conversation has done', async () => {
  await open({ call: captured(changed) })
  const card = page.getByRole('region', { name: 'Changed files' })
  // The sign before the second number is a real minus, not a hyphen. With a hyphen the name
  // wouldn't match.
  await expect.element(card.getByRole('button', { name: 'src/a.ts +1 −1' })).toBeVisible()
  await card.getByRole('button', { name: 'Review' }).click()
  expect(readReviewPlace('t').scope).toBe('session')
})

test('what can’t be read can be asked for again', async () => {
  const answers: Record<string, CallChanges | null> = { call: null }
  await open(answers)
  await expect.element(page.getByText('Couldn’t load the changes.')).toBeVisible()
  // This has to stand before the click, which sends the request at once.
  answers.call = captured(changed)
  await page.getByRole('button', { name: 'Try again' }).first().click()
  await expect.element(page.getByText('@@ -1,2 +1,2 @@')).toBeVisible()
})
