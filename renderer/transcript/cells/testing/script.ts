/**
 * For tests: a conversation in a few words, each of which is one thing that happens. An entry is named after its word and
 * how often that has come, so "you read read reply" makes you1, read1, read2 and reply1.
 */
type Fields = Record<string, unknown>

/**
 * Gets each event with its payload and, apart from it, the ids of the turn and the item it belongs
 * to.
 */
export type Tell = (event: string, payload: Fields, more: Fields) => unknown

/**
 * The input is turned into a JSON string here. Extra metadata has its own parameter because
 * `metadata` is written after `more` and would replace one given there.
 */
const call = (kind: string, tool_name: string, input: Fields, more: Fields = {}, metadata: Fields = {}) => ({
  kind,
  ...more,
  metadata: { tool_name, tool_input: JSON.stringify(input), ...metadata },
})
const command = (more: Fields = {}, metadata: Fields = {}) =>
  call('command_execution', 'exec_shell', { command: 'npm test' }, more, metadata)
const status = (summary: string, more: Fields = {}) => ({ kind: 'status', summary, ...more })

/**
 * What sets each word's entry apart. `item` fills in the id, the turn, the tool use id and, where
 * none is given, the status 'completed'.
 */
const items: Record<string, Fields> = {
  you: { kind: 'user_message', detail: 'Go on.' },
  reply: { kind: 'agent_message', detail: 'Here it is.' },
  writing: { kind: 'agent_message', detail: '', status: 'in_progress' },
  think: { kind: 'agent_reasoning', detail: 'Let me see.' },
  thinking: { kind: 'agent_reasoning', detail: '', status: 'in_progress' },
  read: call('tool_call', 'read_file', { path: 'a.ts' }),
  edit: call('file_change', 'edit_file', { path: 'a.ts' }),
  unanswered: command({ status: 'canceled' }, { executed: false }),
  tasks: call('tool_call', 'todo_write', { todos: [] }),
  spawn: call('tool_call', 'spawn_agent', {}),
  run: command(),
  left_on: command({}, { left_running: true }),
  running: command({ status: 'in_progress' }),
  fail: command({ status: 'failed', summary: 'exit 1' }, { exit_code: 1 }),
  blocked: command({ status: 'failed', summary: 'BLOCKED: too risky' }, { blocked: true }),
  question: call('tool_call', 'request_user_input', { questions: [{ id: 'q', question: 'Which?', options: [] }] }),
  status: status('Context made smaller'),
  full: status('write failed: no space left on device', { status: 'failed' }),
  room: { kind: 'context_compaction' },
  checking: status('Vive-Dizevi checking a call'),
  left: status('Turn ending with 2 turn-owned sub-agents running'),
  attempt: status('Retry attempt: HTTP 429, waiting 1.5s'),
  elsewhere: status('Retry attempt: tool once more'),
  exhaustion: status('Retry exhaustion: HTTP gave up'),
  recovery: status('Retry recovery: HTTP is back'),
  limited: { kind: 'error', status: 'failed', detail: 'Rate limit exceeded' },
  badKey: { kind: 'error', status: 'failed', detail: 'Authentication failed: no' },
  error: { kind: 'error', status: 'failed', detail: 'Something else' },
}

/**
 * The script keeps the current turn, the last item and the last question, and later words refer to
 * them. So the order of words matters: 'start' comes before what belongs to the turn, and 'run ask
 * allow' asks about that run and then allows it.
 */
export function createScript(tell: Tell, thread_id = 'thr_1') {
  const counts = new Map<string, number>()
  // `set` returns the map, so the new count can be read in the same expression. The first 'read'
  // gives 'read1', the second 'read2'; each word counts for itself.
  const next = (word: string) => `${word}${counts.set(word, (counts.get(word) ?? 0) + 1).get(word)}`
  let turn_id = ''
  let lastItem = ''
  let asked = ''
  // Both ids are read when the event is told, so a caller has to update them first.
  const say = (event: string, payload: Fields) => tell(event, payload, { turn_id, item_id: lastItem })
  const turn = (status: string) => ({ turn: { id: turn_id, thread_id, status, duration_ms: 2000 } })

  function item(word: string, more: Fields = {}) {
    // Later spreads win: what the caller passes goes over the word's own fields, and these over
    // 'completed'. A `metadata` passed in replaces the word's whole metadata, as the merge is
    // shallow. An unknown word adds nothing and gets no `kind`.
    const fields: Fields = { status: 'completed', ...items[word], ...more }
    lastItem = next(word)
    // The tool use id comes from the item's id, 'call_run1' for 'run1', which is how `ask` can
    // name the same call. Metadata that brings its own id overrides it.
    const metadata = { tool_use_id: `call_${lastItem}`, ...(fields.metadata as Fields) }
    // Anything but 'in_progress' is told as completed, failed and canceled items too.
    const event = fields.status === 'in_progress' ? 'item.started' : 'item.completed'
    say(event, { item: { id: lastItem, turn_id, ...fields, metadata } })
  }

  const events: Record<string, () => unknown> = {
    start() {
      // Set before `say`, so that the event already carries the new turn's id.
      turn_id = next('turn')
      say('turn.started', turn('in_progress'))
    },
    end: () => say('turn.completed', turn('completed')),
    // Ties the question to the item told last; its id is kept for the answer. Tool name and input
    // are fixed, whatever that item was.
    ask() {
      asked = next('ask')
      const about = { tool_call_id: `call_${lastItem}`, tool_name: 'exec_shell', input: { command: 'npm test' } }
      say('approval.required', { approval_id: asked, ...about })
    },
    // Answers the latest question. Of two asked in a row, the first can't be answered by a word.
    allow: () => say('approval.decided', { approval_id: asked, decision: 'allow' }),
    deny: () => say('approval.decided', { approval_id: asked, decision: 'deny' }),
    agent: () => say('agent.spawned', { agent_id: next('agent'), name: 'helper' }),
  }

  return {
    item,
    play(words: string) {
      // Words for events come first, everything else is taken as an item. Filtering drops the
      // empty strings that doubled spaces or an empty script would make.
      for (const word of words.split(' ').filter(Boolean)) (events[word] ?? (() => item(word)))()
    },
    /** More text for the last item. */
    add: (delta: string) => say('item.delta', { delta }),
  }
}
