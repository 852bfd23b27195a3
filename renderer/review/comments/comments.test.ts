/*
 * Follows review comments from being written to being sent: how they are kept, moved with their
 * lines, merged between windows, undone and put into one message. The tests run in a browser and
 * work on the page's stores and records; only the agent is played by a small object. Writing
 * straight into a record plays an earlier run of the page or another window, while the exported
 * functions play this one. Stores write to their records later on, so a test saves or flushes
 * before it reads a record.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import {
  changeRecords,
  deleteRecords,
  flushRecord,
  readRecord,
  writeRecord,
} from '#renderer/foundation/kept/records.ts'
import type { FeedbackResult } from '#renderer/review/feedback/sendFeedback.ts'
import { keepBegunComment } from './begun.ts'
import { linesAround } from './follow.ts'
import { batchedReviewMessage } from './message.ts'
import {
  dropPendingComments,
  movePendingComments,
  pendingComments,
  queuePendingComment,
  removePendingComments,
  savePendingComments,
} from './pending.ts'
import { sendComments } from './sendComments.ts'
import { pendingCommentMarks } from './useFileComments.ts'

let scope = ''
beforeEach(async () => {
  await deleteRecords('draft:')
  // The stores stay in their module's map between tests, so deleting the records isn't enough:
  // with a fixed scope, a test would find the comments of the one before.
  scope = JSON.stringify([null, crypto.randomUUID()])
})

const about = (startLine: number, endLine = startLine) => ({ path: 'src/a.ts', startLine, endLine, snippet: 'x' })
const say = (text: string, line = 1) => queuePendingComment(scope, { ...about(line), text })
const texts = () =>
  pendingComments(scope)
    .getState()
    .comments.map(({ text }) => text)
const record = () => `draft:${scope}:comments`

it('still has a comment that was begun before a restart, beside the one that is begun now', async () => {
  const begun = `draft:${scope}:begun-comments`
  const old = { ...about(1), text: 'Half a' }
  const now = { ...about(3), path: 'src/b.ts', text: '' }
  // Written before anything asks for this scope's store, which therefore starts empty and meets an
  // existing record, as after a restart.
  await writeRecord(begun, [old])
  keepBegunComment(scope, now.path, now)
  await flushRecord(begun)
  expect(await readRecord(begun)).toEqual(expect.arrayContaining([old, now]))
  keepBegunComment(scope, old.path, null)
  await flushRecord(begun)
  expect(await readRecord(begun)).toEqual([now])
})

it('writes what an agent can follow: where, which lines, what', () => {
  // The lines are given backwards and come out as 4–6. Space at the end of the snippet goes, but
  // the indentation of `b` stays behind the quote sign. The blank comment below isn't queued,
  // hence a count of 1.
  queuePendingComment(scope, { ...about(6, 4), snippet: 'a\n  b  \n', text: '  Why?\n' })
  queuePendingComment(scope, { ...about(1), text: ' ' })
  expect(batchedReviewMessage(pendingComments(scope).getState().comments)).toBe(
    'I have 1 comment on the changes:\n\n1. src/a.ts:4–6\n> a\n>   b\n\nWhy?',
  )
})

it('marks the first line of each comment that is shown', () => {
  say('one', 4)
  queuePendingComment(scope, { ...about(2, 4), text: 'two' })
  queuePendingComment(scope, { ...about(9), text: 'not shown' })
  const { comments } = pendingComments(scope).getState()
  expect(pendingCommentMarks(comments, 'src/a.ts', { modifiedNumbers: [null, 4, 5] })).toEqual([
    { editorLine: 2, count: 2, pending: true },
  ])
  expect(pendingCommentMarks(comments, 'b.ts', { modifiedNumbers: [4] })).toEqual([])
})

it('goes with its lines when the agent has written above them', () => {
  queuePendingComment(scope, { ...about(2, 3), snippet: 'a\n}', text: 'moved' })
  queuePendingComment(scope, { ...about(3), snippet: '}', text: 'still there' })
  queuePendingComment(scope, { ...about(4), snippet: 'gone', text: 'gone' })
  // `a` and `}` are found together at 4 and 5. A lone `}` stands at 3 and at 5; with no
  // surroundings kept, the nearest wins, so that comment stays. The carriage returns must not
  // hinder the match.
  movePendingComments(scope, 'src/a.ts', 'new\r\n{\r\n}\r\na\r\n}\r\n')
  const { comments } = pendingComments(scope).getState()
  expect(comments.map(({ text, startLine, endLine }) => [text, startLine, endLine])).toEqual([
    ['moved', 4, 5],
    ['still there', 3, 3],
    ['gone', 4, 4],
  ])
})

const three = ['f() {', '  one()', '}', 'g() {', '  two()', '}', 'h() {', '  three()', '}']
const long = Array.from({ length: 300 }, (_, at) => `line ${at}`)

// Each row gives the file before and after, the commented lines and the expected first line. In
// the first, a `}` stands at 6 again, but the one with `two()` above it is now at 9, and likeness
// beats nearness. In the third, the `}` at 6 scores 12 of 32 above but 0 of 26 below; a quarter is
// needed on both sides, so no match is taken and the comment stays.
it.each<[string, string[], string[], [number, number], number]>([
  ['the second of three equal lines', three, ['new', 'new', 'new', ...three], [6, 6], 9],
  ['one of equal lines, when the others are gone', three, three.slice(3), [6, 6], 3],
  ['no other line, when its own is gone', three, [...three.slice(0, 3), ...three.slice(6)], [6, 6], 6],
  ['a line beside which everything was written anew', three, [...three.slice(0, 4), '  2', '}', '', ''], [6, 6], 6],
  ['more lines than are kept', long, ['new', ...long], [2, 280], 3],
  ['a line that is longer than what is kept', ['a', 'b'.repeat(5000)], ['a', 'a', 'b'.repeat(5000)], [2, 2], 3],
])('follows %s', (_, before, after, [startLine, endLine], expected) => {
  const snippet = before.slice(startLine - 1, endLine).join('\n')
  const around = linesAround(before, startLine, endLine)
  queuePendingComment(scope, { path: 'src/a.ts', startLine, endLine, snippet, around, text: 'Why?' })
  movePendingComments(scope, 'src/a.ts', after.join('\n'))
  const [comment] = pendingComments(scope).getState().comments
  expect([comment!.startLine, comment!.endLine]).toEqual([expected, expected + endLine - startLine])
})

it('shows the others where one was damaged', async () => {
  const whole = { ...about(1), id: 'whole', text: 'Why?' }
  // A start line of -1 breaks the schema's minimum of 1. Only that entry may be lost, not the
  // list.
  await writeRecord(record(), { comments: [{ ...whole, startLine: -1 }, whole], tried: null })
  const store = pendingComments(scope)
  // The store starts empty and takes in the record later, so this has to wait for it.
  await expect.poll(() => store.getState().comments).toEqual([whole])
})

it('comes back when all were removed by mistake', async () => {
  for (const text of ['one', 'two']) say(text)
  dropPendingComments(scope, pendingComments(scope).getState().comments)
  expect(texts()).toEqual([])
  // The key reaches the undo of the toast that the removal has shown.
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(texts()).toEqual(['one', 'two'])
})

it('loses nothing when two windows write', async () => {
  say('here')
  await savePendingComments(scope)
  // The other window hears of it too late.
  await changeRecords([record()], ([there]) => {
    const { comments, ...rest } = there as { comments: object[] }
    return [{ ...rest, comments: [...comments, { ...comments[0], id: 'other', text: 'there' }] }]
  })
  say('here too')
  await savePendingComments(scope)
  expect(texts().sort()).toEqual(['here', 'here too', 'there'])
  // 'other' came in by the merge. Once removed here, it must not return from the record.
  removePendingComments(scope, ['other'])
  await savePendingComments(scope)
  expect(await readRecord(record())).toMatchObject({ comments: [{ text: 'here' }, { text: 'here too' }] })
})

describe('sending', () => {
  const lost: FeedbackResult = { ok: false, message: 'Not sure' }

  /** An agent that hears, whatever becomes of the answer. */
  function agent() {
    // Keyed like the messages, so a repeat under the same key counts once and `heard.size` tells
    // how many have arrived.
    const heard = new Map<string, string>()
    const state = { answers: true, isThere: true }
    return {
      ...{ heard, state },
      async send(text: string, key: string): Promise<FeedbackResult> {
        if (!state.isThere) return lost
        heard.set(key, text)
        return state.answers ? { ok: true } : lost
      },
      // An absent agent can't tell, which is 'unknown'; one that is there and has heard nothing
      // under the key says 'none'. `sendComments` treats the two differently.
      find: async (key: string) => (state.isThere ? (heard.has(key) ? 'arrived' : 'none') : 'unknown') as never,
    }
  }

  it('says it once, though the answer was lost; what was added since follows', async () => {
    const { heard, state, ...feedback } = agent()
    for (const text of ['one', 'two', 'three']) say(text)
    state.answers = false
    expect(await sendComments(scope, feedback)).toEqual(lost)
    expect(texts()).toHaveLength(3)
    state.answers = true
    // Nothing is sent a second time: `find` says 'arrived', the three are removed, and an empty
    // list then counts as success.
    expect(await sendComments(scope, feedback)).toEqual({ ok: true })
    expect([heard.size, texts()]).toEqual([1, []])

    say('four')
    state.answers = false
    await sendComments(scope, feedback)
    say('five')
    state.answers = true
    await sendComments(scope, feedback)
    // The first message is skipped. 'four' had arrived and was removed before 'five' left alone
    // under a new key.
    expect([...heard.values()].slice(1)).toEqual([expect.stringContaining('four'), expect.not.stringContaining('four')])
  })

  it('waits with others while nobody knows of the first ones, and repeats those by the same key', async () => {
    const { heard, state, ...feedback } = agent()
    say('one')
    state.isThere = false
    await sendComments(scope, feedback)
    const { tried } = pendingComments(scope).getState()
    say('two')
    // The first send is still unknown and the list has changed, so it is neither repeated nor
    // mixed with 'two', and `tried` stays as it was.
    expect(await sendComments(scope, feedback)).toMatchObject({ ok: false, message: expect.any(String) })
    expect(pendingComments(scope).getState().tried).toEqual(tried)
    // Without 'two' the ids are those of the first try again, so its key is used once more.
    removePendingComments(scope, [pendingComments(scope).getState().comments[1]!.id])
    state.isThere = true
    await sendComments(scope, feedback)
    expect([...heard.keys()]).toEqual([tried!.key])
  })

  it('keeps what is written meanwhile', async () => {
    const { heard, ...feedback } = agent()
    say('one')
    const send: typeof feedback.send = (text, key) => {
      // Queued after the ids to be sent were taken, so the removal that follows doesn't touch it.
      say('two')
      return feedback.send(text, key)
    }
    await sendComments(scope, { ...feedback, send })
    expect([heard.size, texts()]).toEqual([1, ['two']])
  })
})
