/*
 * Checks the session and the invitation against a fake host that records each request and
 * subscription. The first test follows a session from silence before `start` to a closed line
 * after `stop`, then does the same with a shared one that has a message pending. The second maps
 * answers of the platform to outcomes of `joinInvite`.
 */
import { expect, test } from 'vitest'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createThreadSession, joinInvite } from './session.ts'

test('a session asks for nothing before its start, and ends what it waits for', async () => {
  const { host, clock, sent, wait, lines } = createFakeHost((_, line) =>
    line.startsWith('GET') ? ok({ thread: { id: 'thr_1' }, latest_seq: 0 }) : refusal(409, 'computer_vm_preserving'),
  )
  const session = createThreadSession({ host, clock, threadId: 'thr_1' })
  await wait(10_000)
  expect(sent).toHaveLength(0)
  await session.start()
  expect(lines[0]!.subscription).toMatchObject({ stream: 'engine-thread', id: 'thr_1' })
  expect(sent.every(({ target }) => target === 'engine')).toBe(true)
  session.stop()
  expect(lines[0]!.closed).toBe(true)

  const shared = createThreadSession({
    ...{ host, clock, threadId: 'thr_1', conversationId: 'c1' },
    computers: {
      // These promises never settle, so the message sent below can end only through `stop`.
      cloudThreadComputer: () => new Promise(() => {}),
      waitForComputer: () => new Promise(() => {}),
      workLossNotice: async () => null,
      startWaitText: () => 'environment.waiting_computer',
    },
  })
  // Emptied so that requests of the first session can't satisfy the check that follows.
  sent.length = 0
  void shared.start()
  expect(sent.map(({ target, path }) => `${target} ${path}`)).toContain('platform /v1/threads/c1/people')
  const sending = shared.commands.sendMessage('hi')
  await wait()
  shared.stop()
  expect(await sending).toMatchObject({ kind: 'cancelled' })
})

const joined = { threadId: 'c1', role: 'member', membershipRevision: 2 }

// A success whose body lacks role and revision counts as 'not_sent', and a 404 without a known
// code as 'not_found'.
test.each([
  [ok(joined), 'joined'],
  [ok({ threadId: 'c1' }), 'not_sent'],
  [refusal(404, 'invite_expired'), 'expired'],
  [refusal(403, 'invite_for_another_account'), 'wrong_account'],
  [refusal(404), 'not_found'],
  [refusal(500), 'not_sent'],
])('an invitation that is answered %j is %s', async (answer, kind) => {
  const { host, sent } = createFakeHost(() => answer)
  expect(await joinInvite(host, 'a/b', 'ann')).toMatchObject(kind === 'joined' ? { kind, joined } : { kind })
  expect(sent[0]).toMatchObject({ method: 'POST', path: '/v1/invites/a%2Fb/join', accountId: 'ann' })
  // A blank account is turned away before any request, so the count stays at the 1 from the call
  // above.
  expect([await joinInvite(host, 'a/b', ' '), sent.length]).toEqual([{ kind: 'not_sent' }, 1])
})
