/**
 * For tests: an Engine that does what its dice say, with every right to do it. It keeps the conversation as it is, tells
 * each change as an event, and gives a snapshot at any moment; a page must end up with the same, however it got there.
 */
export type Random = () => number

/** The same numbers for the same seed. */
export function randomFrom(seed: number): Random {
  // Two generators from one seed run in step, since each keeps its place in a `state` of its own.
  let state = seed
  return () => {
    // `| 0` wraps the sum to a signed 32-bit number, so `state` stays exact however often it is
    // called.
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    // `>>> 0` makes the bits unsigned, so the result is at least 0 and always below 1. `pick` and
    // `step` need that: a 1 would reach past the end of their lists.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

type Fields = Record<string, unknown>

interface Item {
  id: string
  turn_id: string
  kind: string
  status: string
  summary: string
  detail: string
  metadata: Fields
  started_at: string
  ended_at?: string
}

interface Turn {
  id: string
  thread_id: string
  status: string
  item_ids: string[]
  started_at: string
  ended_at?: string
  error?: string
  request_ms?: number
  cost_usd?: number
}

/**
 * The index signature lets a test read the rest of the envelope, such as `previous_seq` or
 * `item_id`, as unknown values.
 */
export interface Sent {
  seq: number
  event: string
  payload: unknown
  [more: string]: unknown
}

type Deed = [weight: number, deed: () => void]

const tools: [name: string, kind: string][] = [
  ['exec_shell', 'command_execution'],
  ['edit_file', 'file_change'],
  ['todo_write', 'tool_call'],
]

/**
 * `step` does one deed at a time. A deed changes `turns`, `items`, `approvals` and `questions` in
 * place and tells of it through `tell`, so `events` and `snapshot` describe the same conversation.
 * The functions between `begin` and `interrupt` count on an active turn, which `step` makes sure
 * of.
 */
export function createRandomEngine(random: Random, threadId = 'thr_1') {
  const events: Sent[] = []
  const turns: Turn[] = []
  const items: Item[] = []
  const approvals: { id: string; turn_id: string; tool_name: string; tool_call_id: string; input: Fields }[] = []
  const questions: { input_id: string; turn_id: string; request: Fields }[] = []
  // This is the same object as the last one in `turns`, so what is changed here shows in the
  // snapshot. It is null between turns.
  let active: Turn | null = null
  let stopping = false
  // One counter serves all kinds, so no number comes twice: `turn_1` is followed by `item_2`, not
  // `item_1`.
  let ids = 0

  const id = (kind: string) => `${kind}_${++ids}`
  // The clock is the count of events, a second for each, so the same dice give the same times.
  // What happens between two events has the same time.
  const now = () => new Date(Date.UTC(2026, 0, 1) + events.length * 1000).toISOString()
  // An empty list gives undefined, by which callers see that there is nothing to do. The dice are
  // thrown all the same.
  const pick = <One>(all: readonly One[]) => all[Math.floor(random() * all.length)]
  const copy = <Value>(value: Value): Value => structuredClone(value)

  // The payload is copied because items and turns go on changing; without that, events told
  // earlier would change with them. `seq` starts at 1 and has no gaps.
  function tell(event: string, payload: Fields, more: { item_id?: string } = {}) {
    const seq = events.length + 1
    const turn = active ? { turn_id: active.id } : {}
    const envelope = { seq, previous_seq: seq - 1, event, thread_id: threadId, timestamp: now(), ...turn, ...more }
    events.push({ ...envelope, payload: copy(payload) })
  }
  const tellItem = (event: string, item: Item) => tell(`item.${event}`, { item }, { item_id: item.id })

  // Adds the item to the conversation and to its turn but tells nobody. The caller must do that,
  // in the way that suits the deed.
  function begin(kind: string, status: string, detail: string, metadata: Fields = {}) {
    const turn_id = active!.id
    const item: Item = { id: id('item'), turn_id, kind, status, summary: '', detail, metadata, started_at: now() }
    items.push(item)
    active!.item_ids.push(item.id)
    return item
  }

  function end(item: Item, status: string) {
    Object.assign(item, { status, ended_at: now() })
    // An Engine may leave out a text that it has streamed.
    const quiet = !stopping && status === 'completed' && item.kind === 'agent_message' && random() < 0.3
    // Only the event loses the text. The item keeps it, so a reader has to hold on to the words
    // that came as deltas to match the snapshot.
    const told = quiet ? { ...item, detail: '' } : item
    tellItem(status, told)
  }

  const open = (...kinds: string[]) =>
    items.filter((item) => ['queued', 'in_progress'].includes(item.status) && kinds.includes(item.kind))

  function startTurn() {
    const started_at = now()
    const turn = { id: id('turn'), thread_id: threadId, status: 'in_progress', item_ids: [] as string[], started_at }
    // The copy is shallow, so `turn` and `active` share one `item_ids`. That is how `turn.started`
    // already lists the message begun below.
    active = { ...turn }
    turns.push(active)
    // `ids` is read before `begin` counts on, so the message has the number of its turn: in the
    // first turn, `item_2` says "Message 1".
    const message = begin('user_message', 'completed', `Message ${ids}`)
    tell('turn.started', { turn })
    tellItem('completed', message)
  }

  // It is a denial unless `fields` says otherwise: `{ decision: 'allow' }` replaces it, while `{
  // timeout: true }` is added to it.
  function decide(approval: (typeof approvals)[number], fields: Fields) {
    approvals.splice(approvals.indexOf(approval), 1)
    tell('approval.decided', { approval_id: approval.id, decision: 'deny', ...fields })
  }

  function closeQuestion(question: (typeof questions)[number], how: 'answered' | 'canceled') {
    questions.splice(questions.indexOf(question), 1)
    tell(`user_input.${how}`, { input_id: question.input_id })
  }

  // Whatever is still open is settled first, while `active` is set, so those events carry the
  // turn's id. The turn's own end comes last.
  function endTurn(status: string) {
    const failed = status === 'failed'
    const error = failed && random() < 0.8 ? `Out of luck ${ids}` : undefined
    // Goes through a copy, because `decide` takes approvals out of the list itself.
    for (const approval of [...approvals]) decide(approval, { cancelled: true })
    // About half of the open questions vanish without an event of their own. For those, the end of
    // the turn is the only sign that nobody waits any more.
    for (const question of [...questions]) if (random() < 0.5) closeQuestion(question, 'canceled')
    questions.length = 0
    for (const item of items.filter((item) => ['queued', 'in_progress'].includes(item.status))) end(item, 'interrupted')
    if (error && random() < 0.5) tellItem('completed', begin('error', 'completed', error))
    Object.assign(active!, { status, ended_at: now(), ...(error ? { error } : {}) })
    tell('turn.completed', { turn: active! })
    // Must come after `turn.completed` is told, or that event would have no `turn_id`.
    active = null
    stopping = false
  }

  // As a deed it is called without an item and picks among the open texts; `reply` names the one
  // it has just begun.
  function write(item = pick(open('agent_message', 'agent_reasoning'))) {
    if (!item) return
    const delta = `${pick(['one', 'two', 'three'])} `
    item.detail += delta
    tell('item.delta', { delta, kind: item.kind }, { item_id: item.id })
  }

  function reply() {
    const item = begin('agent_message', 'in_progress', '')
    // The first words may be all that tells of a reply.
    if (random() < 0.7) tellItem('started', item)
    else write(item)
  }

  const think = () => tellItem('started', begin('agent_reasoning', 'in_progress', ''))

  function finishWords() {
    const item = pick(open('agent_message', 'agent_reasoning'))
    if (item) end(item, 'completed')
  }

  function call() {
    const [tool_name, kind] = pick(tools)!
    const metadata = { tool_name, tool_use_id: id('call'), tool_input: '{"path":"a.ts"}' }
    tellItem('started', begin(kind, pick(['queued', 'in_progress'])!, '', metadata))
  }

  // The event names the call by `execution_id` and carries no item, so a reader must find the item
  // by its `tool_use_id`. A queued `tool_call` is never run here; it goes straight to its end.
  function runCall() {
    const item = pick(open('command_execution', 'file_change').filter(({ status }) => status === 'queued'))
    if (!item) return
    Object.assign(item, { status: 'in_progress', started_at: now() })
    tell('tool.execution_started', { execution_id: item.metadata.tool_use_id })
  }

  function finishCall() {
    const item = pick(open('command_execution', 'file_change', 'tool_call'))
    const call = item?.metadata.tool_use_id
    // A call with an open approval or question can't end yet. If the dice pick such a one, the
    // step passes without an event.
    const waits = approvals.some((one) => one.tool_call_id === call) || questions.some((one) => one.input_id === call)
    if (item && !waits) end(item, pick(['completed', 'failed'])!)
  }

  // The item keeps its status while it waits, and the same call may be asked about more than once.
  // `finishCall` then waits until all are decided.
  function askApproval() {
    const item = pick(open('command_execution', 'file_change'))
    if (!item) return
    const tool_call_id = String(item.metadata.tool_use_id)
    const asked = { tool_name: String(item.metadata.tool_name), tool_call_id, input: { path: 'a.ts' } }
    const approval = { id: id('ask'), turn_id: item.turn_id, ...asked }
    approvals.push(approval)
    tell('approval.required', { approval_id: approval.id, ...asked })
  }

  function decideOne() {
    const approval = pick(approvals)
    if (approval) decide(approval, pick([{ decision: 'allow' }, {}, { auto: true }, { timeout: true }])!)
  }

  function askQuestion() {
    const input_id = id('call')
    const request = { questions: [{ id: id('q'), question: 'Which?', options: [{ label: 'A' }] }] }
    const metadata = { tool_name: 'request_user_input', tool_use_id: input_id, tool_input: JSON.stringify(request) }
    const item = begin('tool_call', 'in_progress', '', metadata)
    questions.push({ input_id, turn_id: item.turn_id, request })
    const asks = () => tell('user_input.required', { input_id, request })
    const begins = () => tellItem('started', item)
    // In about three of ten cases the question is told before the item it belongs to, so a reader
    // can't count on knowing the item.
    for (const say of random() < 0.7 ? [begins, asks] : [asks, begins]) say()
  }

  function answerQuestion() {
    const question = pick(questions)
    if (!question) return
    closeQuestion(question, 'answered')
    // The item is still open here, since `finishCall` leaves it alone while its question is
    // pending.
    end(items.find((item) => item.metadata.tool_use_id === question.input_id)!, 'completed')
  }

  function steer() {
    const item = begin('user_message', 'completed', 'And mind the gap')
    tell('turn.steered', { input: item.detail }, { item_id: item.id })
    tellItem('completed', item)
  }

  // The turn keeps the sums, the event tells only what was added. After two of these the turn has
  // 1000 ms and 0.5, and each event says 500 and 0.25.
  function spend() {
    active!.request_ms = (active!.request_ms ?? 0) + 500
    active!.cost_usd = (active!.cost_usd ?? 0) + 0.25
    tell('turn.usage', { usage: { output_tokens: 12, request_ms: 500, cost_usd: 0.25 } })
  }

  // Agents live in events only; the snapshot has no field for them.
  function helpers() {
    const agent_id = pick(['worker_1', 'worker_2', 'worker_3'])!
    const told: [string, Fields][] = [
      ['agent.spawned', { agent_name: agent_id }],
      ['agent.progress', { step: ids, label: 'made fix' }],
      ['agent.message', { text: 'Almost there' }],
      ['agent.completed', { worker_status: pick(['completed', 'failed', 'cancelled']) }],
    ]
    const [event, payload] = pick(told)!
    tell(event, { agent_id, ...payload })
  }

  function interrupt() {
    tell('turn.interrupt_requested', {})
    stopping = true
  }

  /** How often a turn does what. Once it is asked to stop, it only finishes its sentence. */
  const deeds: Deed[] = [
    [20, write],
    [3, reply],
    [1, think],
    [3, finishWords],
    [3, call],
    [2, runCall],
    [3, finishCall],
    [2, askApproval],
    [2, decideOne],
    [1, askQuestion],
    [1, answerQuestion],
    [1, steer],
    [2, spend],
    [1, helpers],
    [1, () => tell('something.new', { never: 'heard of' })],
    [0.5, interrupt],
    [1, () => endTurn(pick(['completed', 'completed', 'failed'])!)],
  ]
  // The weights add up to 7, so a stopping turn ends with one step in seven.
  const lastDeeds: Deed[] = [
    [5, write],
    [1, finishWords],
    [1, () => endTurn('interrupted')],
  ]

  function step() {
    if (!active) return startTurn()
    const possible = stopping ? lastDeeds : deeds
    // The weights of `deeds` add up to 47.5. A throw of 0.5 gives 23.75; less 20 for `write`, 3
    // for `reply` and 1 for `think` leaves -0.25, so it thinks. As a throw is below 1, some deed
    // is always found.
    let at = random() * possible.reduce((sum, [weight]) => sum + weight, 0)
    possible.find(([weight]) => (at -= weight) < 0)![1]()
  }

  return {
    events,
    step,
    /** What a turn still wrote after it was asked to stop is shown once it has ended. */
    finishStopping: () => stopping && endTurn('interrupted'),
    // A copy, so that it stays as it was while later steps change the conversation. `latest_seq`
    // says which events it already contains.
    snapshot: () =>
      copy({
        thread: { id: threadId, title: 'A walk', permission_posture: 'ask' },
        turns,
        items,
        latest_seq: events.length,
        pending_approvals: approvals,
        pending_user_inputs: questions,
        approval_grants: [],
      }),
  }
}
