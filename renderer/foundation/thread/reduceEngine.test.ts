/*
 * Sends runs of Engine events into a story and checks the state of the thread that results:
 * entries, turns, agents, operations, settings and blocked calls. Every test that needs a state
 * creates its own story, so nothing carries over between them. `tell`, `item` and `act` hand back
 * the state after the event, and `story.state` reads the current one. Several tests hold on to an
 * earlier state and compare it by identity, since an event has to make new objects for what
 * changed and keep the old ones for the rest.
 */
import { expect, test } from 'vitest'
import { read } from '#core/records/open.ts'
import { AgentRuns } from '#core/engine/agentRuns.ts'
import { applyAgentRun } from './agentRuns.ts'
import { agentState } from './agentView.ts'
import { normalizePosture } from './state.ts'
import { ann, ben, createStory, timeOf } from './testing/story.ts'

/**
 * The least that makes an entry of a reply; tests spread it and add a status, a turn or a text.
 */
const reply = { kind: 'agent_message' }

// The first piece arrives before the item that it belongs to, and the item's start must not wipe
// it: "Hel" and "lo" make "Hello". The end carries no text, so what was gathered stays.
test('A reply is written word by word, whatever comes first and whatever its end leaves out', () => {
  const story = createStory()
  story.start()
  story.tell('item.delta', { delta: 'Hel' }, { item_id: 'r1' })
  story.item('r1', reply)
  story.tell('item.delta', { delta: 'lo' }, { item_id: 'r1' })
  // Taken before the end and checked after it: it must still say that it streams, which it would
  // not if the entry were changed in place.
  const before = story.state.entries.get('r1')
  const ended = story.item('r1', { ...reply, status: 'completed' }, 'completed')
  expect(before).toMatchObject({ text: 'Hello', streaming: true })
  expect(ended.entries.get('r1')).toMatchObject({ text: 'Hello', streaming: false })

  // A piece of reasoning for an item nobody announced makes no entry, so the ids stay as they
  // were.
  story.tell('item.delta', { delta: 'Hm', kind: 'agent_reasoning' }, { item_id: 'thought' })
  expect(story.ids).toBe('r1')
})

test('A delta makes one new entry and leaves all others as they are', () => {
  const story = createStory()
  story.start()
  for (const id of ['a', 'b', 'c']) story.item(id, reply)
  const before = story.state
  const after = story.tell('item.delta', { delta: 'x' }, { item_id: 'b' })
  // Compared by identity: only "b", in the middle, may be a new object.
  expect(after.entries.all.map((entry, at) => entry === before.entries.all[at])).toEqual([true, false, true])
  expect(before.entries.all.map((entry) => 'text' in entry && entry.text)).toEqual(['', '', ''])
  // Parts of the state that the piece doesn't touch must be the very same objects, not equal
  // copies.
  for (const part of ['turns', 'approvals', 'agents', 'activity'] as const) expect(after[part]).toBe(before[part])
})

test('A turn that ends leaves nothing streaming, and a turn that has begun since alone', () => {
  const story = createStory()
  story.start()
  story.item('r1', reply)
  story.tell('turn.started', { turn: { id: 'turn_2', thread_id: 'thr_1', status: 'in_progress' } })
  story.item('r2', { ...reply, turn_id: 'turn_2' })
  // Ends turn_1 although turn_2 has begun by now. Only r1 stops streaming, and turn_2 stays the
  // active turn.
  story.end('completed')
  expect(story.state.entries.all).toMatchObject([{ streaming: false }, { streaming: true }])
  expect(story.state.activeTurnId).toBe('turn_2')
})

test('A turn that is asked to stop writes no more; its end brings the whole text, once', () => {
  const story = createStory()
  story.start()
  story.item('r1', { ...reply, detail: 'One' })
  story.tell('turn.interrupt_requested')
  expect(story.state).toMatchObject({ stoppingTurnId: 'turn_1' })
  expect(story.state.entries.get('r1')).toMatchObject({ streaming: false })
  // Comes after the request to stop and is dropped. The item's end then replaces "One" with "One
  // two"; had the piece been added as well, or the end appended, words would appear twice.
  story.tell('item.delta', { delta: ' two' }, { item_id: 'r1' })
  expect(story.text('r1')).toBe('One')
  story.item('r1', { ...reply, status: 'interrupted', detail: 'One two' }, 'interrupted')
  story.end('interrupted')
  expect(story.text('r1')).toBe('One two')
  expect(story.state).toMatchObject({ activeTurnId: null, stoppingTurnId: null, ended: null })
})

// Each row pairs what the end of the turn carries with the id and the key of its notice. A refusal
// is known either by the stop reason quoted in the error or by `stop_reason`, and it gets an id of
// its own kind; the key with a reason is for a refusal that brings words.
test.each([
  { why: 'its error', turn: { error: ' Out of luck ' }, notice: ['notice:turn:turn_1', 'notice.turn_failed'] },
  { why: 'nothing', turn: {}, notice: ['notice:turn:turn_1', 'notice.stopped_early'] },
  {
    why: "the provider's refusal",
    turn: { error: 'provider stop reason `content_filter` came' },
    notice: ['notice:refusal:turn_1', 'chatbot.safety_refusal'],
  },
  {
    why: "the provider's words",
    turn: { stop_reason: 'refusal', refusal: 'Not that' },
    notice: ['notice:refusal:turn_1', 'chatbot.safety_refusal_reason'],
  },
])('A failed turn tells $why after its last entry', ({ turn, notice: [id, key] }) => {
  const story = createStory()
  story.start()
  story.item('r1', reply)
  story.end('failed', turn)
  expect(story.ids).toBe(`r1 ${id}`)
  expect(story.state.entries.get(id!)).toMatchObject({ key, tone: 'error' })
  // The reason is the trimmed error, " Out of luck " without its spaces. Rows without an error
  // expect null, even the one whose refusal has words.
  expect(story.state.ended).toMatchObject({ failed: true, reason: turn.error?.trim() ?? null })
})

// Three ways in which an error may have been told before: as a visible entry, as an internal one
// that nobody sees, and as a refusal. Only the internal one still needs a notice when the turn
// fails.
test('A failure that the transcript shows already gets no notice', () => {
  const error = { kind: 'error', status: 'failed', detail: 'Out of luck' }
  const shown = createStory()
  shown.start()
  shown.item('e1', error)
  shown.end('failed', { error: 'Out of luck' })
  expect(shown.ids).toBe('e1')

  const hidden = createStory()
  hidden.start()
  hidden.item('e1', { ...error, metadata: { visibility: 'internal' } })
  hidden.end('failed', { error: 'Out of luck' })
  expect(hidden.ids).toBe('e1 notice:turn:turn_1')

  const refused = createStory()
  refused.start()
  // The refusal already puts up its notice, so the end with the same cause must not add a second
  // one.
  refused.tell('content_filter_refusal', { reason: 'refusal' })
  refused.end('failed', { error: 'provider stop reason `refusal` came' })
  expect(refused.ids).toBe('notice:refusal:turn_1')
})

test('That the Engine could not write is said once a turn', () => {
  const story = createStory()
  story.start()
  // Three failures share one id, made from the turn, so they leave one notice.
  for (let n = 0; n < 3; n++) story.tell('runtime.store_failure', { message: 'disk full' })
  expect(story.ids).toBe('notice:store:turn_1')
})

test('Times and costs of the calls of a turn add up', () => {
  const story = createStory()
  story.start({ started_at: timeOf(0) })
  const usage = { output_tokens: 10, request_ms: 500, cost_usd: 0.5, first_token_ms: 80 }
  story.tell('turn.usage', { usage })
  // The outer values go before those within `usage`: 500 + 250 makes 750 ms, and 0.5 + 0.25 makes
  // 0.75. The time to the first token isn't summed; it stays at the first call's 80.
  story.tell('turn.usage', { usage: { ...usage, first_token_ms: 20 }, request_ms: 250, cost: { usd: 0.25 } })
  // Belongs to another turn and must not count for turn_1.
  story.tell('turn.usage', { usage }, { turn_id: 'turn_0' })
  // A function, because each event brings a new state and a turn kept from before would be out of
  // date.
  const turn = () => story.state.turns.get('turn_1')
  expect(turn()).toMatchObject({ requestMs: 750, costUsd: 0.75, firstTokenMs: 80, durationMs: null })
  // A cost marked as not priced doesn't replace the 0.75 gathered so far. The duration comes from
  // start and end: 90 seconds are 90,000 ms.
  story.end('completed', { ended_at: timeOf(90), usage: { cost: { usd: 9, usd_priced: false } } })
  expect(turn()).toMatchObject({ requestMs: 750, costUsd: 0.75, durationMs: 90_000 })
})

test('Operations of the running turn open once, close, and leave the last failure', () => {
  const story = createStory()
  const span = (id: string | number) => ({ span_id: `${id}`, activity_kind: 'browse' })
  // Told before a turn runs, so it isn't kept.
  story.tell('operation.activity_started', span('early'))
  story.start()
  // Opens 0 to 33, and the repeated 33 below adds nothing. Of these 34 only the last 32 stay, so
  // the oldest one left is 2. Its `at` is 5 although `observed_at` holds no date.
  for (let id = 0; id < 34; id++) story.tell('operation.activity_started', { ...span(id), observed_at: 'no date' })
  story.tell('operation.activity_started', span(33))
  expect(story.state.operations.spans).toHaveLength(32)
  expect(story.state.operations.spans[0]).toEqual({ id: '2', kind: 'browse', at: 5 })
  story.tell('operation.activity_completed', { ...span(33), outcome: 'failed' })
  // Closes without an outcome, which must not clear the failure of 33. Two of the 32 are closed,
  // so 30 remain.
  story.tell('operation.activity_completed', span(32))
  expect(story.state.operations).toMatchObject({ failed: { id: '33', kind: 'browse' }, spans: { length: 30 } })
})

// Every row starts from a paused auto-review. A new title leaves the pause alone, while
// auto-approval lifts it and means full access. Where `thread` and `changes` both name a setting,
// `thread` wins: "m2" over "m3". An empty provider id becomes null.
test.each([
  [
    { thread: { title: 'New' } },
    { title: 'New', permissionPosture: 'auto_review', autoReviewPaused: { reason: 'why' } },
  ],
  [
    { changes: { auto_approve: true } },
    { permissionPosture: 'full_access', autoApprove: true, autoReviewPaused: null },
  ],
  [
    { thread: { permission_posture: 'On-Request' }, changes: { permission_posture: 'yolo' } },
    { permissionPosture: 'ask' },
  ],
  [
    { thread: { model: 'm2' }, changes: { model: 'm3', mode: 'plan' } },
    { model: 'm2', mode: 'plan' },
  ],
  [
    { thread: { model_provider: 'p', model_provider_id: '' }, changes: { reasoning_effort: 'high' } },
    { modelProvider: 'p', modelProviderId: null, reasoningEffort: 'high' },
  ],
])('Settings change as far as they were sent: %o', (payload, expected) => {
  const story = createStory()
  story.tell('auto_review.paused', { reason: 'why', approval_mode: 'auto' })
  expect(story.tell('thread.updated', payload)).toMatchObject(expected)
})

// A word that is there wins over the flag, so "My-Own" with true stays "my_own". Only an empty
// word lets the flag decide, and then just true means full access; false gives null.
test.each([
  ['On-Request', undefined, 'ask'],
  ['', true, 'full_access'],
  ['', false, null],
  [null, undefined, null],
  ['acceptEdits', undefined, 'accept_edits'],
  ['My-Own', true, 'my_own'],
])('Posture %s with auto-approve %s is %s', (word, autoApprove, posture) => {
  expect(normalizePosture(word, autoApprove)).toBe(posture)
})

test('Who begins an interrupted part anew takes the place of the one before', () => {
  const story = createStory()
  const part = { agent_name: 'Wings', parent_run_id: 'mission_1' }
  story.tell('agent.spawned', { ...part, agent_id: 'w1' })
  story.tell('agent.completed', { ...part, agent_id: 'w1', worker_status: 'interrupted' })
  const state = () => agentState(story.state.agents.get('w1')!, true).state
  expect(state()).toBe('can_continue')
  // The new agent names the one it follows. From then on w1 can't be continued any more and counts
  // as stopped.
  story.tell('agent.spawned', { ...part, agent_id: 'w2', follows: 'w1' })
  expect(state()).toBe('stopped')
})

test('An agent starts, goes on step by step and ends once', () => {
  const story = createStory()
  story.start({ author: ann })
  const id = { agent_id: 'w1' }
  story.tell('agent.spawned', { ...id, agent_name: 'scout', worker_status: 'running' }, { item_id: 'i1' })
  // The same agent announced again changes nothing: it keeps its first name.
  expect(story.tell('agent.spawned', { ...id, agent_name: 'twice' }, { item_id: 'i1' }).agents.get('w1')?.name).toBe(
    'scout',
  )
  story.tell('agent.progress', { ...id, step: 1 })
  // Has no number, so its label goes to step 1, the one already there, instead of opening another.
  story.tell('agent.progress', { ...id, label: 'cloned' })
  story.tell('agent.completed', {
    ...id,
    worker_status: 'failed',
    item: { ...fails, detail: 'w1 failed: no disk\nat all' },
  })
  // Both events come after the end and are ignored: the status stays "failed", and neither a
  // second end nor step 2 appears in the activity.
  story.tell('agent.completed', { ...id, worker_status: 'completed' })
  story.tell('agent.progress', { ...id, step: 2 })

  // The requester is the author of the turn in which the agent was spawned. From the failure's
  // text the reason keeps only "no disk", without the "w1 failed: " before it and the line after
  // it.
  expect(story.state.agents.get('w1')).toMatchObject({
    requester: ann,
    steps: [{ n: 1, label: 'cloned' }],
    workerStatus: 'failed',
    completed: { reason: 'no disk', confirmed: true },
  })
  expect(story.ids).toBe('dispatch:w1')
  expect(story.state.activity.map(({ id }) => id)).toEqual([
    'activity:started:w1',
    'activity:step:w1:1:cloned',
    'activity:end:w1',
  ])
  expect(story.state.lastOutcome).toMatchObject({ agentKey: 'w1' })
})
/**
 * Declared below the test that uses it. That works because the test's body runs only after the
 * whole module has been evaluated; a use at the top level above this line would throw.
 */
const fails = { id: 'i2', turn_id: 'turn_1', kind: 'status', status: 'failed' }

test('Only the latest hundred lines of activity are kept', () => {
  const story = createStory()
  // Spawns w0 to w100, one more than is kept, so w0 drops out and w1 comes first.
  for (let n = 0; n < 101; n++) story.tell('agent.spawned', { agent_id: `w${n}` })
  expect(story.state.activity).toMatchObject({ length: 100, 0: { agentKey: 'w1' } })
})

test('Who stopped an agent is named; without a name it is only stopped', () => {
  const story = createStory()
  story.tell('agent.completed', { agent_id: 'w1', worker_status: 'cancelled', stopped_by: ben })
  story.tell('agent.completed', { agent_id: 'w2', worker_status: 'cancelled' })
  // Reached a limit: though its status is "failed", the activity lists it as stopped, with nobody
  // named.
  story.tell('agent.completed', { agent_id: 'w3', worker_status: 'failed', limit_kind: 'step' })
  const notice = (key: string) => story.state.entries.get(`notice:stopped:${key}`)
  expect(notice('w1')).toMatchObject({ key: 'notice.stopped_by', vars: { name: 'Ben' }, subject: 'w1' })
  expect(notice('w2')).toMatchObject({ key: 'notice.stopped', vars: {} })
  expect(story.state.activity.map(({ kind, actor }) => [kind, actor])).toEqual([
    ['stopped', ben],
    ['stopped', null],
    ['stopped', null],
  ])
})

// The list only fills gaps. Title and branch were told by the event and stay; `base` was not, so
// it comes from the run. An end known only from the list is marked as unconfirmed.
test('What the list of runs says gives way to what events said', () => {
  const story = createStory()
  story.tell('agent.spawned', { agent_id: 'w1', title: 'Find it', dispatch: { branch: 'mine', pr: null } })
  const spec = { worker_id: 'w1', workspace: ' /repo ', runtime_profile: { shell: 'read_only' } }
  const run = {
    spec,
    status: 'interrupted',
    title: 'Other',
    created_at_ms: 1e3,
    dispatch: { base: 'main', branch: 'x' },
  }
  // The second time is one millisecond past the latest that a Date can hold (8.64e15). It is read
  // as null, and the run itself stays in the list.
  const { runs } = read(AgentRuns, { runs: [run, { ...run, created_at_ms: 8_640_000_000_000_001 }] })!
  const state = applyAgentRun(story.state, runs[0]!)
  expect(state.agents.get('w1')).toMatchObject({
    title: 'Find it',
    dispatch: { base: 'main', branch: 'mine' },
    completed: { workerStatus: 'interrupted', continuable: true, confirmed: false },
    execution: { workspace: '/repo', access: { commands: 'read' }, local: true },
  })
  expect(runs[1]!.created_at_ms).toBeNull()
})

test('A call that the reviewer stopped is one block, however often it is told, until it is let through', () => {
  const story = createStory()
  const denied = { tool_id: 'c1', tool_name: 'exec_shell', gate: 'auto_review', decision: 'denied' }
  story.tell('tool.gate_decision', { ...denied, reason: 'risky', approvable: true })
  // The same call again, under the other spelling of the event and without a gate. The two merge:
  // reason and `approvable` from the first, receipt and digest from the second. The network gate's
  // denial and the allowed call make no block.
  story.tell('tool_gate_decision', { ...denied, gate: '', receipt_id: 'rec', call_digest: 'dig' })
  story.tell('tool.gate_decision', { ...denied, tool_id: 'c2', gate: 'network' })
  story.tell('tool.gate_decision', { ...denied, tool_id: 'c3', decision: 'allowed' })
  expect(story.state.autoReviewBlocks).toMatchObject([
    { receipt_id: 'rec', call_digest: 'dig', reason: 'risky', approvable: true, approved: false },
  ])

  story.act({ type: 'auto_review.approving', target: 'dig' })
  const waiting = story.state
  // Asking twice for the same target gives back the very same state.
  expect(story.act({ type: 'auto_review.approving', target: 'dig' })).toBe(waiting)
  // That the request is done only ends the waiting. The blocks stay the same objects, as none is
  // approved before the Engine's own event says so.
  expect(story.act({ type: 'auto_review.approve_done', target: 'dig' }).autoReviewBlocks).toBe(waiting.autoReviewBlocks)
  expect(story.state.autoReviewApproving.size).toBe(0)

  // Waits under the receipt, while the grant brings only the digest. Both belong to one block, so
  // it is approved and the waiting ends all the same.
  story.act({ type: 'auto_review.approving', target: 'rec' })
  story.tell('auto_review.retry_approved', { grant: { receipt_id: '', call_digest: 'dig', tool_name: 'exec_shell' } })
  expect(story.state).toMatchObject({ autoReviewBlocks: [{ approved: true }], autoReviewApproving: { size: 0 } })
})

test('An agent tells how much it has used, in pieces', () => {
  const story = createStory()
  // A size of -1 is no size and becomes null. The second event brings the tokens and must keep the
  // context told before.
  story.tell('turn.agent_usage', { kind: 'context_window', used: 10, size: -1 })
  const tokens = { input_tokens: 5 }
  expect(story.tell('turn.agent_usage', { kind: 'turn_total', tokens, source: 'agent reported' }).agentUsage).toEqual({
    tokens: 5,
    context: { used: 10, size: null },
    reported: true,
  })
})
