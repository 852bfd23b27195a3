/*
 * Runs the bar of pending comments and the feedback dialog in a browser against a fake host. open
 * builds a world with two conversations and records each prompt in turns under its operation key,
 * so a repeat under the same key leaves one entry. Tests change state while they run, to lose
 * answers or hold them back. followed is shared by the whole module and never emptied, which is
 * why each test opens a thread of its own.
 */
import { useEffect } from 'react'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { useOutbox } from '#renderer/composer/sending/outboxes.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { createWorld, message } from '#renderer/foundation/state/testing/world.ts'
import { PendingCommentsBar } from '#renderer/review/comments/PendingCommentsBar.tsx'
import { queuePendingComment } from '#renderer/review/comments/pending.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { ReviewFeedbackHost } from './ReviewFeedbackDialog.tsx'
import { openReviewFeedback } from './request.ts'

/** The conversations whose transcript was taken to its end. */
const followed: string[] = []

function Parts({ thread }: { thread: string }) {
  useOpened(thread)
  const outbox = useOutbox(thread)
  useEffect(() => outbox?.show({ follow: () => followed.push(thread), restore() {} }), [outbox, thread])
  return (
    <>
      <PendingCommentsBar place={null} onJump={() => {}} />
      <ReviewFeedbackHost />
    </>
  )
}

/** An Engine that takes every message, and whose answers may get lost. */
async function open(thread: string) {
  const world = createWorld()
  for (const id of [thread, 'other']) world.thread(id, {}, [message('m', 'Go')])
  const turns = new Map<string, string>()
  const state = { answers: true, waits: null as Promise<void> | null }
  world.answer = (line, { method, body }) => {
    const key = /turn-operations\/(.+)$/.exec(line)?.[1]
    const turn = { id: 'new', thread_id: thread, status: 'completed' }
    // The lookup of an earlier operation. While answers are lost it fails with 503 whether or not
    // the turn exists; after that, 404 means that no message came under this key.
    if (key) return !state.answers ? refusal(503) : turns.has(key) ? ok(turn) : refusal(404)
    if (method !== 'POST' || !line.endsWith('/turns')) return undefined
    const { operation_key, prompt } = body as Record<string, string>
    // Recorded before the answer is chosen: with answers off, the sender sees a 503 although the
    // message has arrived.
    turns.set(operation_key!, prompt!)
    const answer = state.answers ? ok({ turn }) : refusal(503)
    // waits only delays. The answer was settled when the request came in, so changing
    // state.answers in the meantime doesn't alter it.
    return state.waits ? state.waits.then(() => answer) : answer
  }
  const { show } = showInWindow(<Parts thread={thread} />, { world })
  await world.settle()
  return { world, turns, state, switchTo: (id: string) => show(<Parts thread={id} />) }
}

test('three comments whose answer was lost are one turn when Send is pressed again', async () => {
  const { turns, state, world } = await open('t1')
  for (const startLine of [1, 2, 3]) {
    const where = { path: 'a.ts', startLine, endLine: startLine, snippet: 'x' }
    queuePendingComment(draftScope(null, 't1'), { ...where, text: `Why ${startLine}?` })
  }
  const bar = page.getByRole('region', { name: '3 comments to send' })
  const send = page.getByRole('button', { name: 'Send 3 comments' })
  state.answers = false
  await send.click()
  await expect.poll(() => world.settle(30_000).then(() => bar.getByRole('alert').query())).not.toBeNull()
  state.answers = true
  await send.click()
  await expect.poll(() => world.settle(1000).then(() => send.query())).toBeNull()
  // One entry shows that pressing again didn't send under a second key, which would have added
  // another turn to the map.
  expect([...turns.values()]).toEqual([expect.stringContaining('Why 3?')])
})

test('a comment is said at once, and never in another conversation', async () => {
  const { turns, switchTo } = await open('t2')
  const request = { path: 'a.ts', line: 4, text: '  old  ', selection: '' }
  openReviewFeedback(request)
  await page.getByRole('textbox', { name: 'Comment' }).fill(' Why? ')
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  // The comment is trimmed on both sides, the quoted line only at its end, so its two leading
  // spaces follow the quote mark and its space.
  await expect.poll(() => [...turns.values()]).toEqual(['About a.ts, line 4:\n\n>   old\n\nWhy?'])
  expect(followed).toContain('t2')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()

  openReviewFeedback(request)
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // The request is still open here. The new thread has to close it, or the dialog would offer to
  // send the same remark to the other conversation.
  switchTo('other')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

test('a late answer leaves the comment alone that was begun since', async () => {
  const { state, world } = await open('t3')
  let arrive = () => {}
  // The executor runs at once, so arrive is the real resolve before anything is sent.
  state.waits = new Promise((resolve) => (arrive = resolve))
  const field = page.getByRole('textbox', { name: 'Comment' })
  openReviewFeedback({ path: 'a.ts', line: 4, text: 'old', selection: '' })
  await field.fill('First')
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  openReviewFeedback({ path: 'b.ts', line: 1, text: 'new', selection: '' })
  await field.fill('Second')
  arrive()
  await world.settle()
  // Waiting for the toast comes first, because send adds it as its last step. Without that, the
  // check of the field could pass before the late answer was dealt with.
  await expect.element(page.getByText(/^Sent to/)).toBeVisible()
  await expect.element(field).toHaveValue('Second')
})
