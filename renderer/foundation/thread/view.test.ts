/*
 * Tells streams of events to `reduceThreadAction` and checks the view that `threadView` reads off
 * each state. The first two tests are about identity: what says the same must stay the same
 * object, however many events came before, since the screens compare with `===`. The tests after
 * them are about content: a recorded conversation, a table of looks, then single rules about
 * needs, endings and the overview. Random events come from a seeded engine, told ones from a story
 * that keeps its own state and numbers its events. So the order of calls within a test matters:
 * several expected times and sequence numbers are counted from it.
 */
import { expect, test } from 'vitest'
import { setLocale } from '#renderer/foundation/texts/texts.ts'
import { AgentRun } from '#core/engine/agentRuns.ts'
import { read } from '#core/records/open.ts'
import { EngineEvent } from '#renderer/foundation/wire/events.ts'
import { EntryList } from './entryList.ts'
import { initialThreadState } from './state.ts'
import { reduceThreadAction } from './store.ts'
import { createRandomEngine, randomFrom, type Sent } from './testing/randomEngine.ts'
import recorded from './testing/recorded.ndjson?raw'
import { ann, ben, createStory, itemOf, timeOf } from './testing/story.ts'
import { viewableThreadState } from './titles.ts'
import type { ThreadState, ThreadView, TranscriptEntry } from './types.ts'
import { sortByAttention } from './attention.ts'
import { threadView } from './view.ts'

/**
 * The event is read by its schema here, also where the caller has read it already: the recorded
 * test reads each line once to drop what can't be read, and then reduces with this function.
 * `reduce` passes an index too, which is ignored.
 */
const hear = (state: ThreadState, event: object) =>
  reduceThreadAction(state, { type: 'engine', event: read(EngineEvent, event)! })

/**
 * The identity tests and the recorded one go through `viewableThreadState` first. The tests with a
 * story mostly call `threadView` on the state itself.
 */
const viewOf = (state: ThreadState) => threadView(viewableThreadState(state))

/** The same state in other objects: nothing that is remembered of the first helps with it. */
const copyOf = ({ entries, ...state }: ThreadState): ThreadState => ({
  ...structuredClone(state),
  entries: new EntryList(structuredClone(entries.all) as typeof entries.all),
})

/** Conversations of this computer, and shared ones in which the person may answer or may not. */
function begin(seed: number): ThreadState {
  // The remainder picks the kind. Seeds 0, 3, 6 stay local, 1, 4, 7 let Ann approve, and 2, 5, 8
  // make her a plain member, so twenty seeds cover each kind at least six times.
  const local = initialThreadState({ threadId: 'thr_1' })
  if (seed % 3 === 0) return local
  const role = seed % 3 === 1 ? ('can_approve' as const) : ('member' as const)
  const people = new Map([
    ['ann', { ...ann, role }],
    ['ben', { ...ben, role: 'owner' as const }],
  ])
  return { ...local, conversationId: 'c1', me: 'ann', people }
}

/**
 * Fixed numbers rather than fresh chance: the message of a failure names its seed, and that seed
 * alone can be run again.
 */
const seeds = Array.from({ length: 20 }, (_, at) => at)

/**
 * All events are made before the first is heard, so what the reducer does with them can't
 * influence what comes next.
 */
function eventsOf(seed: number): Sent[] {
  const engine = createRandomEngine(randomFrom(seed))
  for (let step = 0; step < 100; step++) engine.step()
  return engine.events
}

// Two checks after each event. The view must say what a view of a deep copy says; the copy has a
// new `people` map too, so no earlier view is found for it. And whatever is a new object in the
// view must differ in content from the old one.
test('A view is what it would be without the one before it, and keeps all of that which didn’t change', () => {
  for (const seed of seeds) {
    let state = begin(seed)
    let before = viewOf(state)
    for (const event of eventsOf(seed)) {
      // Taken before the event is heard. Entries are never changed in place, so an entry that is
      // still in this set afterwards is one the event didn't touch.
      const entries = new Set(state.entries.all)
      state = hear(state, event)
      const view = viewOf(state)
      const where = `seed ${seed}, event ${event.seq}: ${event.event}`
      const [is, should] = [view, viewOf(copyOf(state))]
      // Comparing texts is the quick way for thousands of views. Only when they differ does
      // `toEqual` run; it then shows where, and lets a mere difference in the order of keys pass.
      if (JSON.stringify(is) !== JSON.stringify(should)) expect(is, where).toEqual(should)

      // By id and not by position, because an event may put a row in between and shift those after
      // it.
      const rows = new Map(before.transcript.map((row) => [row.id, row]))
      for (const row of view.transcript) {
        const old = rows.get(row.id)
        // Agents and approvals have records of their own, and a new record makes a new row.
        const isUntouched = old && entries.has(state.entries.get(row.id)!) && !('agent' in row || 'approval' in row)
        // An untouched entry may still get a new row, when something around it changed what the
        // row says. What must not happen is a new object with the old content, for that would draw
        // the row again for nothing.
        if (isUntouched && old !== row)
          expect(JSON.stringify(old), `${where}, row ${row.id}`).not.toBe(JSON.stringify(row))
      }
      // The same rule for the other parts of the view. The transcript is left out, as its rows
      // were just compared one by one.
      for (const key of Object.keys(view) as (keyof ThreadView)[]) {
        if (key === 'transcript' || view[key] === before[key]) continue
        expect(JSON.stringify(view[key]), `${where}, ${key}`).not.toBe(JSON.stringify(before[key]))
      }
      // Each view is held against the one right before it, not against the first.
      before = view
    }
  }
})

// The kinds go round by `n % 5`. The last item is 9999, and 9999 % 5 is 4, an `agent_message`, so
// the delta lengthens a reply at the very end while its turn is in progress.
test('In a conversation of 10,000 entries, one more word makes one new row and nothing else', () => {
  const story = createStory()
  const kinds = ['user_message', 'agent_reasoning', 'command_execution', 'file_change', 'agent_message']
  const items = Array.from({ length: 10_000 }, (_, n) => itemOf(`i${n}`, { kind: kinds[n % 5], detail: `${n}` }))
  story.hydrate({ turns: [{ id: 'turn_1', thread_id: 'thr_1', status: 'in_progress' }], items })
  const before = viewOf(story.state)
  const after = viewOf(story.tell('item.delta', { delta: '!' }, { item_id: 'i9999' }))
  // Lists the ids of all rows that aren't the same object at the same place. A row put in or lost
  // would show up here as well, with everything after it.
  expect(after.transcript.flatMap((row, at) => (row === before.transcript[at] ? [] : row.id))).toEqual(['i9999'])
  // First that the rest says the same, then below that each part of it is the same object. The
  // transcript is set to null on both sides since it did change.
  expect({ ...after, transcript: null }).toEqual({ ...before, transcript: null })
  for (const key of Object.keys(before) as (keyof ThreadView)[]) {
    if (key !== 'transcript') expect(after[key], key).toBe(before[key])
  }
})

/** A row as a person reads it. */
function lineOf(row: TranscriptEntry): string {
  // A tool call that asked the person something is told by the state of its question; its receipt
  // is left out then.
  if (row.kind === 'tool') return row.ask ? `asks: ${row.ask.state}` : `${row.receipt.tone}: ${row.receipt.label}`
  if (row.kind === 'approval') return `${row.approval.heading} ${row.approval.status}`
  // Only the first line of a text counts, and a kind without text is told by its name alone.
  return 'text' in row ? `${row.kind}: ${row.text.split('\n')[0]}` : row.kind
}

test('A real conversation reads as it went', () => {
  // Lines that `read` gives nothing for are dropped: `?? []` makes `flatMap` add no event for
  // them.
  const events = recorded
    .trim()
    .split('\n')
    .flatMap((line) => read(EngineEvent, JSON.parse(line)) ?? [])
  const state = events.reduce(hear, initialThreadState({ threadId: 'thr_1' }))
  // The first clock time in each line becomes `…`, so the expected lines hold for any hour.
  // Without the `g` flag a second time in the same line would stay.
  expect(viewOf(state).transcript.map((row) => lineOf(row).replace(/\d\d:\d\d/, '…'))).toEqual([
    'person: say Hello there',
    'reply: Hello there',
    'neutral: ls -la',
    'Run a command? Allowed · once · …',
    'asks: answered',
    'reply: You chose Red.',
    'reply: Good',
    'person: edit notes',
    'failed: Edit a file · Not approved',
    'Change a file? Not allowed · …',
    'reply: Not allowed.',
    'failed: The model is gone',
    'person: say A long story',
    'reply: A long story',
    'person: Shorter',
    'reply: Heard: Shorter',
  ])
})

type Story = ReturnType<typeof createStory>

/**
 * This raises the request and decides nothing; the decision is an event of its own,
 * `approval.decided`. As `more` is spread last, it can add an agent or replace the id and the
 * tool.
 */
const allow = (story: Story, more = {}) =>
  story.tell('approval.required', { id: 'a1', tool_name: 'exec_shell', input: { command: 'ls' }, ...more })
const spawn = (story: Story, id = 'w1') => story.tell('agent.spawned', { agent_id: id, title: `Job ${id}` })
/**
 * Always ends `w1`, the id that `spawn` takes by default. Agents with other ids keep running.
 */
const finish = (story: Story, worker_status: string, more = {}) =>
  story.tell('agent.completed', { agent_id: 'w1', worker_status, ...more })
/**
 * The input is JSON as text, not an object. The query in it turns up again in the expected
 * caption.
 */
const search = { tool_name: 'web_search', tool_input: '{"query":"otters"}' }

/** What happened; how the Vuzez looks and what it says; the status line where it says something else. */
const looks: [happened: string, tell: (story: Story) => unknown, look: string, says: string, line?: string | null][] = [
  ['nothing', () => {}, 'resting rest', 'Idle', null],
  ['a turn began', (s) => s.start(), 'running busy live thinking', 'Running · Thinking'],
  [
    'a reply streams',
    (s) => [s.start(), s.item('r1', { kind: 'agent_message' })],
    'running busy live responding',
    'Running · Thinking',
  ],
  [
    'it searches',
    (s) => [s.start(), s.item('t1', { metadata: search })],
    'running busy live',
    "Running · Searching the web for 'otters'",
  ],
  ['somebody stopped it', (s) => [s.start(), s.tell('turn.interrupt_requested')], 'stopping busy', 'Stopping'],
  ['the turn ended', (s) => [s.start(), s.end('completed')], 'resting done', 'Done', null],
  ['the turn failed', (s) => [s.start(), s.end('failed', { error: 'Out of luck' })], 'resting rest', 'Idle', null],
  ['it needs an approval', (s) => [s.start(), allow(s)], 'needs_you needs lantern', 'Needs you · approve a command'],
  [
    'the stream broke meanwhile',
    (s) => [s.start(), allow(s), s.act({ type: 'connection', state: 'reconnecting' })],
    'reconnecting still',
    'Reconnecting',
  ],
  [
    'the stream was refused',
    (s) => s.act({ type: 'connection', state: 'blocked', reason: 'Gone' }),
    'blocked hmm danger',
    'Disconnected · Gone',
  ],
  [
    'an agent works',
    (s) => [spawn(s), s.tell('agent.progress', { agent_id: 'w1', step: 1, label: 'Made the fix' })],
    'running group live delegating',
    'Running · Job w1',
    'Running · Making the fix',
  ],
  [
    'an agent asks',
    (s) => [spawn(s), allow(s, { agent_id: 'w1' })],
    'needs_you needs lantern',
    'Needs you · approve a command',
  ],
  [
    'an agent is being stopped while it asks',
    (s) => [spawn(s), allow(s, { agent_id: 'w1' }), s.act({ type: 'agent.stopping', key: 'w1' })],
    'stopping group',
    'Stopping · Job w1',
  ],
  ['an agent is done', (s) => [spawn(s), finish(s, 'completed')], 'ready done ready', 'Ready · Job w1', null],
  ['an agent failed', (s) => [spawn(s), finish(s, 'failed')], 'blocked hmm danger', 'Failed · Couldn’t finish'],
  ['an agent was stopped', (s) => [spawn(s), finish(s, 'cancelled')], 'stopped rest', 'Stopped · Job w1', null],
  [
    'an agent ran into a limit',
    (s) => [spawn(s), finish(s, 'failed', { limit_kind: 'step', usage: { total_tokens: 1200 } })],
    'stopped rest',
    'Stopped · Step limit reached',
    'Stopped · Step limit reached · 1,200 total tokens',
  ],
  [
    'a turn began after that',
    (s) => [spawn(s), finish(s, 'failed'), s.start()],
    'running busy live thinking',
    'Running · Thinking',
  ],
]

// A row without a fourth part expects the status line to say what the caption says. `null` isn't
// replaced by the default, so it really asks for no status line: 'the turn ended' shows 'Done' and
// has no stats.
test.each(looks)('When %s', (_, tell, look, says, line = says) => {
  const story = createStory()
  tell(story)
  const { vuzez, stats, row } = threadView(story.state)
  // State, act, mark and kind of signal, in this order, with missing ones left out. So 'running
  // busy live thinking' has all four, while 'stopping busy' has two.
  expect([vuzez.state, vuzez.act, vuzez.mark, vuzez.signal.kind].filter(Boolean).join(' ')).toBe(look)
  expect(vuzez.caption).toBe(says)
  expect(stats?.text ?? null).toBe(line)
  // The row in the list of conversations must never show another state than the conversation
  // itself.
  expect(row).toMatchObject({ state: vuzez.state, mark: vuzez.mark })
})

/**
 * Ann is the one who looks, and `role` is hers. Ben is always an owner, so there is somebody who
 * can answer when she can't.
 */
const shared = (role: 'owner' | 'member') => {
  const story = createStory({ conversationId: 'c1', me: 'ann' })
  const people = [
    { ...ann, role },
    { ...ben, role: 'owner' as const },
  ]
  story.hydrate({}, { people })
  return story
}

// `needOf` gives null at once when the person can't answer. The approval stays in the view, but
// not answerable, and the agent that raised it reads as running rather than as needing her.
test('Who may not answer isn’t needed, and reads for whom the others wait', () => {
  const story = shared('member')
  spawn(story)
  allow(story, { agent_id: 'w1' })
  expect(threadView(story.state)).toMatchObject({
    needsYou: null,
    agents: [{ state: 'running' }],
    stats: { text: 'Running · Waiting for Ben' },
    approvals: [{ answerable: false, options: ['allow', 'deny'], approvers: 'for Ben' }],
  })
  // The list of conversations may know better than the people who were last read.
  expect(threadView(story.state, { role: 'owner' }).needsYou).toMatchObject({ approvalId: 'a1' })
})

// The needs are raised from the least to the most pressing, and each new one has to push the one
// before it aside.
test('An approval comes before an agent that asks, and that before a question', () => {
  const story = createStory()
  story.start()
  const need = () => threadView(story.state).needsYou
  const request = { questions: [{ id: 'q', question: 'Which?', options: [{ label: 'A' }] }] }
  const asks = { tool_name: 'request_user_input', tool_use_id: 'c1', tool_input: JSON.stringify(request) }
  // `tool_use_id` and `input_id` are both `c1`, which ties the question to this item. That is why
  // the question counts from `timeOf(50)`, the start of the item, and not from the event that
  // opened it.
  story.item('t1', { metadata: asks, started_at: timeOf(50) })
  story.tell('user_input.required', { input_id: 'c1', request })
  const question = { inputId: 'c1', text: 'Which?', options: ['A'], count: 1 }
  expect(need()).toMatchObject({ what: 'answer a question', questionId: 'c1', since: Date.parse(timeOf(50)), question })

  spawn(story)
  story.tell('agent.progress', { agent_id: 'w1', worker_status: 'waiting_for_user' })
  // An agent that asks has waited since it was last heard of, here the event just told. The open
  // question belongs to no agent, so `questionId` stays null although `c1` is still unanswered.
  const at = Date.parse(timeOf(story.state.engineSeq))
  expect(need()).toMatchObject({ what: 'answer Job w1', agentKey: 'w1', questionId: null, since: at })

  spawn(story, 'w2')
  allow(story, { id: 'a1', agent_id: 'w2' })
  allow(story, { id: 'a2', tool_name: 'edit_file' })
  // Of two approvals the one that came first wins. Once its agent is being stopped, `a1` is passed
  // over and `a2` takes its place.
  expect(need()).toMatchObject({ what: 'approve a command', approvalId: 'a1', agentKey: 'w2' })
  story.act({ type: 'agent.stopping', key: 'w2' })
  expect(need()).toMatchObject({ what: 'approve a file change', approvalId: 'a2' })
})

// The same situation reached in two ways: by events as they came, and by reading the whole
// conversation later. Both must give the same states and the same need.
test('A worker that asks says so, its need leads to the question, and the answer ends it', () => {
  const asked = { input_id: 'q1', agent_id: 'w2', request: { questions: [{ id: 'q', question: 'Which?' }] } }
  const heard = createStory()
  for (const id of ['w1', 'w2']) spawn(heard, id)
  // The question comes outside of any turn, so only `agent_id` says who asks.
  heard.tell('user_input.required', asked, { turn_id: null })
  // The index gives the worker: 0 makes `w1` running, 1 makes `w2` waiting.
  const runs = ['running', 'waiting_for_user'].map((status, at) => ({ spec: { worker_id: `w${at + 1}` }, status }))
  const joined = createStory()
  joined.hydrate({ pending_user_inputs: [asked] }, { runs: runs.map((run) => read(AgentRun, run)!) })
  for (const story of [heard, joined]) {
    const states = () => threadView(story.state).agents.map(({ state }) => state)
    expect(states()).toEqual(['running', 'needs_you'])
    expect(threadView(story.state).needsYou).toMatchObject({ agentKey: 'w2', questionId: 'q1' })
    story.tell('user_input.answered', { input_id: 'q1' }, { turn_id: null })
    expect(states()).toEqual(['running', 'running'])
    expect(threadView(story.state).needsYou).toBeNull()
  }
})

test('Why an agent has failed is known also to who comes later, without the secret in it', () => {
  const story = createStory()
  const error = 'Its check didn’t pass: curl -u ann password=x1\nat all'
  // The reason keeps the first line of the error, so 'at all' is gone, and the value after
  // `password=` is replaced before it gets into the view.
  story.hydrate({}, { runs: [read(AgentRun, { spec: { worker_id: 'w1' }, status: 'failed', error })!] })
  expect(threadView(story.state).agents[0]).toMatchObject({
    ...{ state: 'blocked', reason: 'Its check didn’t pass: curl -u ann password=[redacted]' },
  })
})

test('An approval that was read with the whole conversation is as old as its call', () => {
  const story = createStory()
  const item = itemOf('t1', { metadata: { tool_use_id: 'c1' }, started_at: timeOf(7) })
  // The request carries no time of its own. Its `tool_call_id` leads to the item with the same
  // `tool_use_id`, and the start of that item is taken.
  const asked = { id: 'a1', turn_id: 'turn_1', tool_name: 'exec_shell', tool_call_id: 'c1' }
  story.hydrate({ items: [item], pending_approvals: [asked] })
  expect(threadView(story.state).needsYou).toMatchObject({ approvalId: 'a1', since: Date.parse(timeOf(7)) })
})

test('Each ending has a name of its own, until something else begins', () => {
  const story = createStory()
  const outcome = () => threadView(story.state).outcome
  story.start()
  story.tell('operation.activity_completed', { span_id: '1', activity_kind: 'testing', outcome: 'failed' })
  story.end('failed', { error: 'Out of luck' })
  // Start, activity and end are events 1, 2 and 3, hence `seq: 3`. The token of a turn's ending is
  // the id of the turn.
  expect(outcome()).toMatchObject({ kind: 'failed', token: 'turn_1', reason: 'Out of luck', seq: 3 })
  expect(threadView(story.state).vuzez.signal.failed).toEqual({ id: '1', kind: 'testing' })
  // A working agent takes the outcome away, though the failed turn is still in the state.
  spawn(story)
  expect(outcome()).toBeNull()
  finish(story, 'completed')
  const { vuzez } = threadView(story.state)
  // Spawning was event 4 and finishing event 5. The time in the token tells this ending from
  // another one of the same agent.
  expect(outcome()).toMatchObject({ kind: 'ready', token: `agent:w1:${timeOf(5)}`, reason: null })
  expect(vuzez).toMatchObject({ signal: { turn: outcome()!.token }, settles: { act: 'rest', caption: 'Idle' } })
  story.start({ id: 'turn_2' })
  expect(outcome()).toBeNull()
})

// The agent ends with event 3 and the turn with event 4. As the failure is the later one, the
// agent's success is set aside.
test('A turn that fails after its agent did well has failed', () => {
  const story = createStory()
  story.start()
  spawn(story)
  finish(story, 'completed')
  story.end('failed', { error: 'Out of luck' })
  expect(threadView(story.state)).toMatchObject({
    outcome: { kind: 'failed', token: 'turn_1', reason: 'Out of luck' },
    vuzez: { state: 'resting', act: 'rest' },
  })
})

test('The overview tells what changed, who did it and where', () => {
  const story = createStory()
  story.start()
  const edit = (path: string, patch: string) => ({
    tool_name: 'edit_file',
    tool_input: JSON.stringify({ path, patch }),
  })
  const change = (id: string, metadata: object) =>
    story.item(id, { kind: 'file_change', status: 'completed', metadata }, 'completed')
  // `a.ts` is changed twice, +1 −1 and then +2 −1. It is listed once, where it first came, with 2
  // and 1 and not with the sums 3 and 2.
  change('t1', edit('a.ts', '@@ -1 +1 @@\n-x\n+y'))
  change('t2', edit('b.ts', ''))
  change('t3', edit('a.ts', '@@ -1 +1,2 @@\n-y\n+z\n+z'))
  // `c.ts` was changed by no call of this conversation. It comes from the agent's dispatch, as do
  // the environment and the branch.
  const dispatch = { environment: 'Lab', branch: 'fix', changes: [{ path: 'c.ts', added: 1, removed: 0 }] }
  story.tell('agent.spawned', { agent_id: 'w1', title: 'The fix', dispatch })
  allow(story)
  story.tell('approval.decided', { approval_id: 'a1', decision: 'allow', remember: true })
  const { lead, sections } = threadView(story.state, { vuzezName: 'Otto' }).overview
  // The agent still runs, so it leads. The approval has been decided and no longer counts.
  expect(lead).toEqual(['agents'])
  expect(sections.changes!.files).toMatchObject([
    { path: 'a.ts', added: 2, removed: 1 },
    { path: 'b.ts', added: null, removed: null },
    { path: 'c.ts', added: 1, removed: 0 },
  ])
  expect(sections.activity.items.map(({ text }) => text)).toEqual([
    'Otto started The fix',
    'You allowed for this session',
  ])
  expect(sections).toMatchObject({ environment: { name: 'Lab' }, git: { branch: 'fix' }, people: null })
})

// The state is the same before and after the change of language, so a view remembered by state
// alone would still show '+1,200'.
test('A view is made once, and anew in another language', () => {
  const story = createStory()
  story.item('t1', { kind: 'file_change', status: 'completed', metadata: { added: 1200, removed: 0 } }, 'completed')
  const outcome = () => threadView(story.state).transcript.map((row) => row.kind === 'tool' && row.receipt.outcome)
  expect(threadView(story.state)).toBe(threadView(story.state))
  expect(outcome()).toEqual(['+1,200 −0'])
  setLocale('de')
  try {
    expect(outcome()).toEqual(['+1.200 −0'])
  } finally {
    // The language is shared by the whole module, so it has to go back even when the check fails,
    // or later tests would read German.
    setLocale('en')
  }
})

test('Rows that need the person most come first, and equals keep their order', () => {
  const rows = ['offline', 'resting', 'reconnecting', 'blocked', 'needs_you'] as const
  // `resting` was given before `reconnecting` and ends up behind it, while `offline` stays ahead
  // of `reconnecting`. The second argument tells the state of a row; here the rows are states
  // themselves.
  expect(sortByAttention(rows, (row) => row)).toEqual(['needs_you', 'blocked', 'offline', 'reconnecting', 'resting'])
})
