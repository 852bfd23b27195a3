/*
 * Plays Engine events and the person's own actions into a story and checks the thread state that
 * results. Events go in through tell, clicks and their results through act, and a conversation
 * read anew through hydrate. Each test starts with a fresh story, and the order of its steps
 * matters, since an approval that was decided ignores most of what follows. Several checks use
 * toBe on purpose: they demand the very same object, so an event without effect must not copy the
 * state.
 */
import { expect, test } from 'vitest'
import { ann, ben, createStory } from './testing/story.ts'

const call = (id: string) => ({ kind: 'command_execution', metadata: { tool_use_id: id } })
const asks = (id: string, more = {}) => ({ approval_id: id, tool_name: 'exec_shell', ...more })

test('An approval stands after the call that it is about, or at the end', () => {
  const story = createStory()
  story.start()
  for (const id of ['c1', 'c2']) story.item(id, call(id))
  story.tell('approval.required', asks('a1', { tool_call_id: 'c1' }))
  story.tell('approval.required', asks('a2', { tool_call_id: 'c1' }))
  story.tell('approval.required', asks('a3', { tool_call_id: 'never seen' }))
  story.tell('approval.required', { tool_name: 'without an id' })
  // Each approval goes directly after its call, so the later a2 pushes a1 down. The unknown call
  // sends a3 to the end, and the request without an id leaves no entry.
  expect(story.ids).toBe('c1 approval:a2 approval:a1 c2 approval:a3')
})

test('A click stays a click until the Engine has decided', () => {
  const story = createStory()
  const approval = () => story.state.approvals.get('a1')
  story.tell('approval.required', asks('a1', { summary: 'old' }))
  story.act({ type: 'approval.sending', approvalId: 'a1', decision: 'allow' })
  const sending = story.state
  // The second click changes nothing, not even the identity of the state: the first answer is
  // already on its way.
  expect(story.act({ type: 'approval.sending', approvalId: 'a1', decision: 'deny' })).toBe(sending)
  story.tell('approval.required', asks('a1', { summary: 'new' }))
  story.act({ type: 'approval.sent', approvalId: 'a1' })
  // The repeated request brings its new summary but doesn't wipe the click, and "sent" alone
  // decides nothing.
  expect(approval()).toMatchObject({ summary: 'new', sending: 'allow', state: 'waiting' })

  story.tell('approval.decided', { approval_id: 'a1', decision: 'allow', remember: true, author: ann })
  // The event names no scope, so remember alone makes it "thread".
  expect(approval()).toMatchObject({ state: 'allowed', rememberScope: 'thread', sending: null, decidedBy: ann })
  const decided = approval()
  story.tell('approval.required', asks('a1'))
  story.tell('approval.decided', { approval_id: 'a1', decision: 'deny' })
  story.tell('approval.timeout', { approval_id: 'a1' })
  expect(approval()).toBe(decided)
  // One entry proves that the late denial and the timeout left no activity either.
  expect(story.state.activity).toMatchObject([{ id: 'activity:approval:a1', kind: 'allowed', actor: ann }])
})

test('An answer that was not taken closes the card, and the Engine may still tell how it was decided', () => {
  const story = createStory()
  story.tell('agent.spawned', { agent_id: 'w1', worker_status: 'waiting_for_user' })
  story.tell('approval.required', asks('a1', { agent_id: 'w1' }))
  expect(story.state.agents.get('w1')).toMatchObject({ waiting: ['a1'] })
  story.act({ type: 'approval.refused', approvalId: 'a1', by: ben })
  expect(story.state.approvals.get('a1')).toMatchObject({ state: 'closed', refused: true, refusedBy: ben })
  // With its only question gone, the agent no longer waits for the person.
  expect(story.state.agents.get('w1')).toMatchObject({ waiting: [], workerStatus: 'running' })
  expect(story.ids).toContain('approval:a1')
  story.tell('approval.decided', { approval_id: 'a1', decision: 'deny' })
  expect(story.state.approvals.get('a1')).toMatchObject({ state: 'denied' })
})

// Each row gives the event's fields, the state, the outcome and whether the card stays. Automatic
// and cancelled decisions take the card away, and an outcome of the Engine's own replaces the
// general one.
test.each([
  [{ decision: 'allow', auto: true }, 'allowed', 'approved_once', false],
  [{ decision: 'deny', cancelled: true }, 'closed', 'cancelled', false],
  [{ decision: 'deny', timeout: true }, 'timed_out', 'timeout', true],
  [{ decision: 'allow', native_outcome: { outcome: 'for_now' } }, 'allowed', 'for_now', true],
])('After %o the approval is %s', (decided, state, outcome, stays) => {
  const story = createStory()
  story.tell('approval.required', asks('a1'))
  story.tell('approval.decided', { approval_id: 'a1', ...decided })
  expect(story.state.approvals.get('a1')).toMatchObject({ state, outcome })
  expect(story.state.entries.has('approval:a1')).toBe(stays)
})

test('An answer that arrived without effect can be given again once the conversation is read anew', () => {
  const pending = { id: 'a1', turn_id: 'turn_1', tool_name: 'exec_shell' }
  const story = createStory()
  story.tell('approval.required', asks('a1'))
  story.act({ type: 'approval.sending', approvalId: 'a1', decision: 'allow' })
  // Not yet confirmed as sent, so the click survives the snapshot. After "approval.sent", the same
  // snapshot means that the Engine still waits, and the buttons come back.
  expect(story.hydrate({ pending_approvals: [pending] }).approvals.get('a1')).toMatchObject({ sending: 'allow' })
  story.act({ type: 'approval.sent', approvalId: 'a1' })
  expect(story.hydrate({ pending_approvals: [pending] }).approvals.get('a1')).toMatchObject({ sending: null })
})

test('Grants come and go', () => {
  const story = createStory()
  const grant = { grant_id: 'g1', tool_name: 'exec_shell' }
  story.tell('approval.grant_added', { grant })
  expect([...story.state.approvalGrants.keys()]).toEqual(['g1'])
  // Revoking the unknown g2 must leave g1 alone.
  const grants = story.tell('approval.grant_revoked', { grant: { grant_id: 'g2' } }).approvalGrants
  expect(grants.size).toBe(1)
  expect(story.tell('approval.grant_revoked', { grant }).approvalGrants.size).toBe(0)
})
