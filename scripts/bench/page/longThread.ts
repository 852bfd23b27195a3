/** A conversation of any length, as the Engine tells it whole. */
const words = 'Some words that say what was done, and why. '.repeat(10)
/**
 * It serves twice in each turn, as the detail of the file change and again inside its tool input,
 * so its 40 filler lines weigh double.
 */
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

/**
 * Pass a multiple of 8, the length of a turn: the number of turns is cut to a whole one. With 20
 * entries there are 2 turns, yet items 16 to 19 name `turn_2`.
 */
export const longThread = (thread_id: string, entries: number, workspace = '/home/ann/work') => ({
  thread: { id: thread_id, title: thread_id, workspace },
  latest_seq: entries,
  turns: Array.from({ length: entries / turn.length }, (_, n) => ({ id: `turn_${n}`, thread_id, status: 'completed' })),
  items: Array.from({ length: entries }, (_, n) => {
    const [kind, detail, tool_name, input] = turn[n % turn.length]!
    // The tool's input travels as a JSON string within the JSON, and entries without a tool carry
    // null.
    const metadata = tool_name ? { tool_name, tool_use_id: `call_${n}`, tool_input: JSON.stringify(input) } : null
    // Entry 17 repeats the second kind of the pattern (17 % 8 = 1) and belongs to `turn_2`.
    const turn_id = `turn_${Math.floor(n / turn.length)}`
    return {
      id: `${thread_id}_${n}`,
      turn_id,
      kind,
      status: 'completed',
      detail,
      metadata,
      started_at: '2026-01-01T00:00:00Z',
    }
  }),
})
