/** Runs in a page: a long conversation from the Engine's answer to what its transcript draws, and one more word of it. */
import { initialThreadState } from '#renderer/foundation/thread/state.ts'
import { reduceThreadAction } from '#renderer/foundation/thread/store.ts'
import { viewableThreadState } from '#renderer/foundation/thread/titles.ts'
import { threadView } from '#renderer/foundation/thread/view.ts'
import { ThreadSnapshot } from '#renderer/foundation/wire/engine.ts'

const thread_id = 'thr_bench'
const words = 'Some words that say what was done, and why. '.repeat(10)
const patch = `@@ -1,2 +1,3 @@\n one\n-two\n+2\n+3\n${' more\n'.repeat(40)}`

/** What one turn holds, again and again. */
const turn: [kind: string, detail: string, tool?: string, input?: object][] = [
  ['user_message', 'Go on with it.'],
  ['agent_reasoning', words],
  ['tool_call', words, 'read_file', { path: 'src/start/profile.ts' }],
  ['command_execution', words, 'exec_shell', { command: 'npm test -- main/web' }],
  ['file_change', patch, 'edit_file', { path: 'src/start/profile.ts', patch }],
  ['tool_call', '{"structuredContent":[{"title":"One","state":"open"}]}', 'mcp_tracker_list', { query: 'mine' }],
  ['tool_call', '{"results":[{"url":"https://example.com","title":"One"}]}', 'web_search', { query: 'profiles' }],
  ['agent_message', words.repeat(2)],
]

const answerOf = (entries: number) => ({
  thread: { id: thread_id, workspace: '/home/ann/work' },
  latest_seq: entries,
  turns: Array.from({ length: entries / turn.length }, (_, n) => ({ id: `turn_${n}`, thread_id, status: 'completed' })),
  items: Array.from({ length: entries }, (_, n) => {
    const [kind, detail, tool_name, input] = turn[n % turn.length]!
    const metadata = tool_name ? { tool_name, tool_use_id: `call_${n}`, tool_input: JSON.stringify(input) } : null
    const turn_id = `turn_${Math.floor(n / turn.length)}`
    return { id: `item_${n}`, turn_id, kind, status: 'completed', detail, metadata, started_at: '2026-01-01T00:00:00Z' }
  }),
})

const viewOf = (state: Parameters<typeof threadView>[0]) => threadView(viewableThreadState(state))

function open(answer: string) {
  const body = JSON.parse(answer)
  const began = performance.now()
  const snapshot = ThreadSnapshot.parse(body)
  const state = reduceThreadAction(initialThreadState({ threadId: thread_id }), { type: 'hydrate', snapshot, runs: [] })
  const { transcript } = viewOf(state)
  return { state, transcript, took: performance.now() - began }
}

/** Milliseconds of each round. */
export function measure(entries: number, rounds: number) {
  const answer = JSON.stringify(answerOf(entries))
  const opened = Array.from({ length: rounds }, () => open(answer).took)

  let { state, transcript } = open(answer)
  const item_id = `item_${entries - 1}`
  const added = Array.from({ length: rounds * 10 }, (_, n) => {
    const event = { seq: entries + n + 1, event: 'item.delta', thread_id, item_id, payload: { delta: 'and so on ' } }
    const began = performance.now()
    state = reduceThreadAction(state, { type: 'engine', event })
    const next = viewOf(state).transcript
    const took = performance.now() - began
    if (next.filter((row, at) => row !== transcript[at]).length !== 1) throw new Error('More than one row is new.')
    transcript = next
    return took
  })
  return { opened, added }
}

Object.assign(globalThis, { measure })
