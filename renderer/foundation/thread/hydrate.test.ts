/*
 * Checks what becomes of a thread's state when a snapshot from the Engine is laid over it. Most
 * tests build a story, tell it some events, hydrate it and compare the ids of the transcript as
 * one line of text, which pins both what is shown and in which order. Where the page knew
 * something beforehand, the question is what survives: the Engine decides about its own items,
 * while notices, decisions and agents' messages that only the page has heard must keep their
 * place. Several tests apply the same snapshot repeatedly, because reading anew may not double or
 * move anything.
 */
import { expect, test } from 'vitest'
import { read } from '#core/records/open.ts'
import { ThreadSnapshot } from '#core/engine/conversation.ts'
import { EngineEvent } from '#renderer/foundation/wire/events.ts'
import { initialThreadState } from './state.ts'
import { reduceThreadAction } from './store.ts'
import recorded from './testing/recorded.ndjson?raw'
import { ann, ben, createStory, itemOf } from './testing/story.ts'
import type { ThreadState } from './types.ts'

/**
 * The text of a reply is its id unless `more` says otherwise, so entries are easy to tell apart.
 */
const reply = (id: string, more = {}) => itemOf(id, { kind: 'agent_message', status: 'completed', detail: id, ...more })
const turn = (id: string, status: string, more = {}) => ({ id, thread_id: 'thr_1', status, ...more })

/**
 * Recorded from a real Engine: a call that was allowed, one that was refused, a question, a turn that failed, one that
 * was steered and then stopped. First the events, then what the Engine answered to who read the conversation meanwhile.
 */
test('A real conversation is the same for who heard it all and for who joined', () => {
  const lines = recorded
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
  // Events and snapshots share one recording. Each line is tried as both, and a line that doesn't
  // fit the shape adds nothing to that list.
  const events = lines.flatMap((line) => read(EngineEvent, line) ?? [])
  const snapshots = lines.flatMap((line) => read(ThreadSnapshot, line) ?? [])
  // Without these counts a shape that no longer fits would leave the lists short or empty, and the
  // loop below would pass without checking much.
  expect([events.length, snapshots.length]).toEqual([52, 10])

  const fresh = initialThreadState({ threadId: 'thr_1' })
  const hear = (state: ThreadState, event: EngineEvent) => reduceThreadAction(state, { type: 'engine', event })
  // Approval entries are left out and only the waiting ones counted, so 14 of the 16 entries
  // listed below are compared. The output of the latest call is dropped as well.
  const shown = ({ entries, turns, approvals, userInputs }: ThreadState) => ({
    entries: entries.all.filter(({ kind }) => kind !== 'approval'),
    turns: [...turns.values()].map(({ latestCallOutput, ...turn }) => turn),
    waiting: [...approvals.values()].filter(({ state }) => state === 'waiting').length,
    open: [...userInputs.values()].filter(({ closed }) => !closed).length,
  })
  const whole = events.reduce(hear, fresh)
  expect(whole.entries.all.map(({ kind }) => kind).join(' ')).toBe(
    'person reply tool approval tool reply reply person tool approval reply tool person reply person reply',
  )
  for (const snapshot of snapshots) {
    const joined = reduceThreadAction(fresh, { type: 'hydrate', snapshot, runs: [] })
    // The snapshot covers the events up to `latest_seq`; the page hears just those after it.
    const rest = events.slice(snapshot.latest_seq)
    expect(shown(rest.reduce(hear, joined)), `joined after ${snapshot.latest_seq}`).toEqual(shown(whole))
  }
})

test('What only this page knows stays where it stood', () => {
  const story = createStory()
  story.tell('runtime.store_failure', {}, { turn_id: null })
  story.start()
  for (const id of ['r1', 'gone', 'r2']) {
    story.item(id, reply(id), 'completed')
    // Each message of the agent comes right after an item, so its place afterwards shows what it
    // was held by.
    story.tell('agent.message', { agent_id: 'w1', text: `after ${id}` }, { item_id: `m-${id}` })
  }
  // Both approvals wait at first and only a1 gets decided. The snapshot lists neither of them as
  // pending.
  for (const id of ['a1', 'a2']) story.tell('approval.required', { id, tool_name: 'exec_shell', agent_id: 'w1' })
  story.tell('approval.decided', { approval_id: 'a1', decision: 'allow' })

  const snapshot = { turns: [turn('turn_1', 'in_progress')], items: [reply('r1'), reply('r2'), reply('r3')] }
  story.hydrate(snapshot)
  // The Engine no longer lists `gone`, so that entry goes, but the message that followed it stays
  // and closes up behind `m-r1`. The decided a1 remains before the new r3, whereas a2, which still
  // waited, disappears.
  const order =
    'notice:store:1 r1 agent_message:m-r1 agent_message:m-gone r2 agent_message:m-r2 approval:a1 r3 dispatch:w1'
  expect(story.ids).toBe(order)
  // With a2 gone, the agent may not go on looking as if it waited for an answer.
  expect(story.state.agents.get('w1')?.waiting).toEqual([])
  story.hydrate(snapshot)
  expect(story.ids).toBe(order)
})

test('A decided approval stays decided, and a question that is closed opens again, if the Engine lists them', () => {
  const story = createStory()
  story.start()
  story.tell('approval.required', { id: 'a1', tool_name: 'exec_shell' })
  story.tell('approval.decided', { approval_id: 'a1', decision: 'allow' })
  for (const id of ['q1', 'q2']) story.tell('user_input.required', { id, request: { questions: [{ id }] } })
  story.tell('user_input.answered', { id: 'q1' })
  const listed = { pending_approvals: [{ id: 'a1', turn_id: 'turn_1', tool_name: 'exec_shell' }] }
  // The page's decision on a1 outweighs the list, but for questions the list decides: q1 opens
  // again although it was answered, and q2 goes because it isn't listed. The request comes as JSON
  // text here, as an object in the event, and both must be understood. An unreadable element is
  // skipped without harm to the others.
  story.hydrate({ ...listed, pending_user_inputs: [{ id: 'q1', request: '{"questions":[{"id":"q1"}]}' }, 'broken'] })
  expect(story.state.approvals.get('a1')).toMatchObject({ state: 'allowed' })
  expect([...story.state.userInputs.values()]).toMatchObject([{ id: 'q1', closed: null, questions: [{ id: 'q1' }] }])
})

test('What the person allowed or denied is told to who joins later too, and not twice to who was there', () => {
  // `metadata` comes after `more`, so `more` can set times, status and summary but not replace the
  // approval.
  const decided = (id: string, approval: object, more = {}) =>
    itemOf(id, { kind: 'command_execution', ...more, metadata: { tool_use_id: id, tool_name: 'exec_shell', approval } })
  const times = { started_at: '2026-01-01T10:00:00Z', ended_at: '2026-01-01T10:01:00Z' }
  const denied = { status: 'failed', summary: "Tool 'exec_shell' denied by user — Run rm", ...times }
  // One item for each way a decision can be recorded. `old no` has only its summary to tell of the
  // refusal; `old yes` lacks a scope and `free` was let through by policy, so neither of these two
  // gets an approval entry.
  const items = [
    decided('once', { decision: 'approved_by_user', scope: 'once' }, times),
    decided('always', { decision: 'approved_by_user', scope: 'workspace', intent_summary: 'Why' }),
    decided('no', { decision: 'denied_by_user', scope: 'once' }, denied),
    decided('old no', {}, denied),
    decided('old yes', { decision: 'approved_by_user' }),
    decided('free', { decision: 'approved_with_policy' }),
  ]
  const story = createStory()
  story.start()
  story.item('no', { kind: 'command_execution', metadata: { tool_use_id: 'no' } })
  // `tool_call_id` ties a1 to the item `no`. That is how hydrating finds the decision known
  // already and adds no `approval:no` beside it.
  story.tell('approval.required', { id: 'a1', tool_name: 'exec_shell', tool_call_id: 'no' })
  story.tell('approval.decided', { approval_id: 'a1', decision: 'deny' })
  // One round for each letter of the word, so the same snapshot is applied five times and has to
  // give the same order every time.
  for (const _ of 'twice') {
    story.hydrate({ turns: [turn('turn_1', 'completed')], items })
    expect(story.ids).toBe(
      'once approval:once always approval:always no approval:a1 old no approval:old no old yes free',
    )
  }
  // Sorted by id, so the order in which the map was filled doesn't matter. A scope of `once` means
  // nothing is remembered. An allowed call was decided when it started, a denied one when it
  // ended.
  expect([...story.state.approvals.values()].sort((a, b) => (a.id < b.id ? -1 : 1))).toMatchObject([
    { id: 'a1', state: 'denied' },
    { id: 'always', state: 'allowed', remember: true, rememberScope: 'workspace', intent: 'Why' },
    { id: 'old no', state: 'denied', summary: 'Run rm', decidedAt: times.ended_at },
    { id: 'once', state: 'allowed', remember: false, rememberScope: null, decidedAt: times.started_at },
  ])
})

test('What an agent was allowed stands where it asked, also for who joins later', () => {
  const at = (second: number) => `2026-01-01T12:00:0${second}Z`
  // Both answers came at second 9, after either reply, so a place taken from the answer's time
  // would be wrong. The turn `theirs` belongs to neither reply, which leaves the time of asking to
  // go by.
  const answered = (id: string, second: number, more: object) => ({
    approval: { id, turn_id: 'theirs', tool_name: 'exec_shell', input: { command: id }, agent_id: 'w1' },
    ...{ scope: 'once', asked_at: at(second), answered_at: at(9), ...more },
  })
  const items = [reply('r1', { started_at: at(1) }), reply('r2', { started_at: at(5) })]
  const all = [answered('a1', 2, { decision: 'allow' }), answered('a2', 6, { decision: 'deny' })]
  const story = createStory()
  story.start()
  story.tell('approval.required', { id: 'a2', tool_name: 'exec_shell', agent_id: 'w1' })
  story.tell('approval.decided', { approval_id: 'a2', decision: 'deny', author: ann })
  for (const _ of 'twice') {
    story.hydrate({ items, answered_approvals: [...all, 'broken'] })
    // Two, not three or four: a2 was heard live and is listed too, but stays one entry, and the
    // broken element makes none.
    expect(story.state.entries.all.filter(({ kind }) => kind === 'approval')).toHaveLength(2)
  }
  // Asked at second 2, a1 falls between r1 at second 1 and r2 at second 5.
  expect(story.ids).toContain('r1 approval:a1 r2')
  expect(story.state.approvals.get('a1')).toMatchObject({ state: 'allowed', remember: false, decidedAt: at(9) })
  // The list doesn't say who decided; what the page heard live about that must not be wiped out.
  expect(story.state.approvals.get('a2')).toMatchObject({ state: 'denied', decidedBy: ann })
})

test('Notices of failed turns stand after their turns, once', () => {
  const story = createStory()
  story.start()
  story.tell('content_filter_refusal', { reason: 'refusal' })
  const items = [reply('r1'), reply('r2', { turn_id: 'turn_2' })]
  const shown = itemOf('e3', { turn_id: 'turn_3', kind: 'error', summary: 'No luck' })
  // All four turns failed, but only two need a new notice. The first has its refusal notice and
  // the third an error item of its own. The one without items gets its notice at the end.
  const turns = ['turn_1', 'turn_2', 'turn_3', 'empty'].map((id) => turn(id, 'failed', { error: 'No luck' }))
  story.hydrate({ turns, items: [...items, shown] })
  expect(story.ids).toBe('notice:refusal:turn_1 r1 r2 notice:turn:turn_2 e3 notice:turn:empty')
})

test('Agents stand where the Engine says that they began, with all that their runs tell', () => {
  // This status line is an echo that the transcript leaves out, yet it still marks where the agent
  // began. Its name matches the run's `session_name`, and the run supplies the key w1.
  const spawned = (name: string) => itemOf(`s-${name}`, { kind: 'status', summary: `Sub-agent ${name} spawned: go` })
  const story = createStory()
  const spec = { worker_id: 'w1', session_name: 'scout' }
  const run = { spec, status: 'running', owner_session_id: 'thr_1' }
  story.hydrate({ items: [reply('r1'), spawned('scout'), reply('r2')] }, { runs: [run] })
  expect(story.ids).toBe('r1 dispatch:w1 r2')
  expect(story.state.agents.get('w1')).toMatchObject({ name: 'scout', spawned: true, workerStatus: 'running' })
})

test('Agents that only their runs tell of stand in their turn, where they began', () => {
  const at = (second: number) => Date.UTC(2026, 0, 1, 12, 0, second)
  const said = (id: string, second: number, more = {}) =>
    reply(id, { started_at: new Date(at(second)).toISOString(), ...more })
  // Runs count their start in milliseconds while items carry ISO texts, so both are made from the
  // same seconds here.
  const run = (id: string, second: number) => ({
    ...{ spec: { worker_id: id }, status: 'completed', owner_session_id: 'thr_1' },
    ...{ runtime_origin_turn_id: 'turn_1', started_at_ms: at(second), completed_at_ms: at(9) },
  })
  const story = createStory()
  const items = [said('r1', 1), said('r2', 5), said('r3', 6, { turn_id: 'turn_2' })]
  story.hydrate({ items }, { runs: [run('w1', 2), run('w2', 2), run('w3', 7)] })
  // w1 and w2 began at second 2, between r1 and r2, and keep the order of their runs. w3 began at
  // second 7, after r3, but r3 is of another turn, so w3 stands behind r2, the last entry of its
  // own.
  expect(story.ids).toBe('r1 dispatch:w1 dispatch:w2 r2 dispatch:w3 r3')
})

test('A call and its result that came as two items are one', () => {
  const call = (id: string, more = {}) =>
    itemOf(id, { detail: '{"command":"ls"}', metadata: { tool_name: 'exec_shell', tool_use_id: id, ...more } })
  const result = (of: string, detail: string) =>
    itemOf(`${of}-${detail}`, { status: 'completed', detail, metadata: { tool_result_for: of, exit_code: 0 } })
  // A call that has its `tool_input` already counts as complete, so the result after it stays an
  // entry of its own.
  const whole = call('c2', { tool_input: '{}' })
  const story = createStory()
  story.hydrate({ items: [call('c1'), result('c1', 'early'), result('c1', 'late'), whole, result('c2', 'own')] })
  expect(story.ids).toBe('c1 c2 c2-own')
  // The later result wins. Its text takes the place of the call's `detail`, which is kept as
  // `tool_input`, and the metadata of both are joined.
  expect(story.state.entries.get('c1')).toMatchObject({
    item: {
      kind: 'command_execution',
      status: 'completed',
      detail: 'late',
      metadata: { tool_input: '{"command":"ls"}', exit_code: 0 },
    },
  })
})

test('A turn that was asked to stop is still stopping after reading anew', () => {
  const story = createStory()
  story.start()
  story.tell('turn.interrupt_requested')
  // The snapshot says only that the turn is in progress, so the wish to stop has to come from the
  // page's state. It holds for that turn alone and is dropped once another one runs.
  expect(story.hydrate({ turns: [turn('turn_1', 'in_progress')] }).stoppingTurnId).toBe('turn_1')
  expect(story.hydrate({ turns: [turn('turn_2', 'in_progress')] }).stoppingTurnId).toBeNull()
})

test('How the last turn ended outlives reading anew, until there is another turn', () => {
  const story = createStory()
  story.start()
  story.end('completed')
  const ended = story.state.ended
  expect(ended).not.toBeNull()
  // The same object, not an equal one, so that nobody takes the old ending for news.
  expect(story.hydrate({ turns: [turn('turn_1', 'completed')] }).ended).toBe(ended)
  // A turn that is merely queued is enough to clear the ending, and it becomes the active one.
  expect(story.hydrate({ turns: [turn('turn_1', 'completed'), turn('turn_2', 'queued')] }).ended).toBeNull()
  expect(story.state.activeTurnId).toBe('turn_2')
})

// `seq` is the snapshot's `latest_seq`, as no event told of the ending. Every row's snapshot
// carries the error, but a reason is expected only where the turn failed, and an interrupted turn
// leaves no ending at all.
test.each([
  ['completed', { turn: 'turn_1', failed: false, seq: 9 }],
  ['failed', { turn: 'turn_1', failed: true, reason: 'No luck', seq: 9 }],
  ['interrupted', null],
])('A turn that was %s while the page didn’t listen ends as if it had', (status, expected) => {
  const snapshot = { turns: [turn('turn_1', status, { error: 'No luck' })], latest_seq: 9 }
  const story = createStory()
  story.start()
  expect(story.hydrate(snapshot)).toMatchObject({ ended: expected })
  // This page never saw the turn run, so its end is old history and not announced.
  expect(createStory().hydrate(snapshot).ended, 'no news for who opens it later').toBeNull()
  const unheard = createStory({ isUnheard: true })
  expect(unheard.hydrate(snapshot), 'but for who has never heard of it').toMatchObject({ ended: expected })
})

test('what the last turn does, and what it has failed at, is known to who comes later', () => {
  const call = (id: string, status: string, activity_kind: string) =>
    itemOf(id, { kind: 'tool_call', status, started_at: '2026-01-01T00:00:00Z', metadata: { activity_kind } })
  const items = [call('a', 'failed', 'testing'), call('b', 'in_progress', 'reading')]
  // While the turn runs, only the call in progress is a span; the one that failed earlier isn't.
  const running = createStory().hydrate({ turns: [turn('turn_1', 'in_progress')], items }).operations
  expect(running.spans).toMatchObject([{ id: 'b', kind: 'reading' }])
  const failed = createStory().hydrate({ turns: [turn('turn_1', 'failed')], items: items.slice(0, 1) }).operations
  expect(failed).toEqual({ spans: [], failed: { id: 'a', kind: 'testing' } })
})

test('Words that were dropped still go back when a shared conversation is told again from its start', () => {
  const story = createStory({ conversationId: 'c1', me: 'ann' })
  story.start()
  story.act({ type: 'steer.sent', key: 'k1', turnId: 'turn_1', itemId: 'm2', text: 'Use tabs' })
  // Position 0 and no cursor make the page begin from nothing, and the events are told again. The
  // words it sent itself must outlast that, since the drop names them only by their item, m2.
  story.hydrate({ latest_seq: 0 }, { cursor: null })
  story.start()
  story.tell('turn.steer_dropped', {}, { item_id: 'm2' })
  expect(story.state.sentSteers).toMatchObject([{ text: 'Use tabs', dropped: true }])
})

test('In a shared conversation the first message of a turn is its author’s, later ones nobody’s', () => {
  const story = createStory({ conversationId: 'c1', me: 'ann' })
  const message = (id: string) => itemOf(id, { kind: 'user_message', status: 'completed', detail: id })
  const people = [ann, ben].map((person) => ({ ...person, role: 'member' as const }))
  story.hydrate(
    { turns: [turn('turn_1', 'completed', { author: ben })], items: [message('m1'), message('m2')] },
    { people },
  )
  // The turn's author is the only one given here. m1 is the first message and takes it; m2 could
  // be from anybody, so it gets null and not a guess.
  expect(story.state.entries.all).toMatchObject([{ author: ben }, { author: null }])
  expect([...story.state.people.keys()]).toEqual(['ann', 'ben'])
})
