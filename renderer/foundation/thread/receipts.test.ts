/*
 * Checks the line, tone, outcome and detail that a receipt gives for one step, the state of a
 * command, and the lines that sum up a turn or tell what is running. `itemOf` turns a short
 * phrase, the call's input and extra fields into a parsed `EngineItem`. Nearly all tests are
 * tables: a row holds such a phrase and the expected result, and one shared body compares them.
 * The items go straight into `buildReceipt`, `execState`, `summarizeSteps` and `liveLabel`, with
 * no state kept between rows.
 */
import { describe, expect, test } from 'vitest'
import { EngineItem } from '#core/engine/conversation.ts'
import { buildReceipt, execState } from './receipts.ts'
import { liveLabel, summarizeSteps } from './receiptsSteps.ts'

/**
 * `metadata` is named apart because `itemOf` merges it, while the other fields replace those of
 * the item.
 */
type Fields = { metadata?: object; [field: string]: unknown }

/** "tool_call read_file completed", with the call's input and whatever else the item has. */
function itemOf(words: string, input?: object, more: Fields = {}): EngineItem {
  // A `-` stands for an item without a tool name, and a missing third word means completed.
  const [kind, tool_name, status = 'completed'] = words.split(' ')
  const metadata = {
    ...(tool_name !== '-' && { tool_name }),
    tool_input: input && JSON.stringify(input),
    ...more.metadata,
  }
  // `metadata` comes after the spread; otherwise the one in `more` would replace the merged one
  // and drop the tool's name and input.
  return EngineItem.parse({ id: 'i1', turn_id: 'turn_1', kind, status, ...more, metadata })
}

/**
 * Text of this shape has to come out of a label as `[redacted]`.
 */
const token = `ghp_${'a'.repeat(30)}`
/**
 * One otter is one code point but two UTF-16 units. A limit that counted units would cut these
 * rows at half the expected length.
 */
const points = (count: number) => '🦦'.repeat(count)

describe('A receipt says', () => {
  // A description wins over the command, and a command of several lines shows its first. The row
  // with the token fixes an order: 80 otters, a space and 34 characters make 115, over the limit
  // of 100. Hidden first, the text shrinks to 91 and fits; cut first, it would still show 19
  // characters of the token.
  test.each<[item: string, input: object | undefined, label: string]>([
    ['command_execution exec_shell', { command: 'npm test\nnpm run check' }, 'npm test…'],
    ['command_execution exec_shell', { command: 'npm test', description: 'Runs the tests' }, 'Runs the tests'],
    ['command_execution mcp_box_run_code', undefined, 'Run code'],
    ['tool_call Bash', { action: 'run', script: points(101) }, `${points(100)}…`],
    ['tool_call Bash', { action: 'run', script: `${points(80)} ${token}` }, `${points(80)} [redacted]`],
    ['tool_call File', { action: 'read', path: '/a/b/c/d/e.ts' }, 'Read d/e.ts'],
    ['tool_call read', undefined, 'Read a file'],
    ['tool_call grep_files', { pattern: 'otter', path: 'src' }, 'Search otter · src'],
    ['tool_call file_search', { dir: 'src' }, 'Find files src'],
    ['tool_call file_search', {}, 'Find files'],
    ['tool_call fetch_url', { action: { url: 'https://a.b/c' } }, 'Fetch https://a.b/c'],
    [
      'tool_call fetch_url',
      { url: `https://a.b/${'c'.repeat(50)}?${token}` },
      `Fetch https://a.b/${'c'.repeat(50)}?[redacted]`,
    ],
    ['tool_call web_search', { queries: ['', 'otters'] }, "Search the web for 'otters'"],
    ['tool_call web.run', { search_query: [{ q: 'a' }, { q: 'b' }] }, "Search the web for 'a' (+1 more)"],
    ['tool_call web.run', { find: [{ pattern: 'x' }, {}] }, "Find 'x' on an opened page"],
    ['tool_call mcp_box_list_files', {}, 'Use List files from box'],
    ['tool_call mcp_plugin-6-github-issues_list', {}, 'Use List from issues'],
    ['tool_call update_plan', { title: 'Ship', plan: [1, 2] }, 'Plan · Ship · 2 steps'],
    ['file_change todo_write', { todos: [1, 2, 3] }, 'Task steps · 3'],
    ['tool_call agent', { action: 'post_board', message: 'Hi' }, 'Agent · Post board · Hi'],
    ['tool_call computer', { action: 'open', text: 'gedit a.txt' }, 'Open gedit a.txt'],
    ['tool_call computer', { action: 'look', screen: 'person' }, 'Look at your screen'],
    ['tool_call computer', { action: 'click', x: '7', y: 40 }, 'Click 7, 40'],
    ['tool_call computer', { action: 'scroll', amount: '-2' }, 'Scroll up'],
    ['tool_call count_sheep', { query: points(61) }, `Count sheep · ${points(60)}…`],
    ['file_change apply_patch', { file_path: '/a/b/c.ts' }, 'Patch b/c.ts'],
    ['file_change edit_file', undefined, 'Edit file'],
  ])('of %s %j: %s', (item, input, label) => {
    expect(buildReceipt(itemOf(item, input)).label).toBe(label)
  })

  // 200 milliseconds are told as 1 s. So is a start that lies after the end, where the difference
  // is negative. While the item is in progress its times aren't told, even if an end is there.
  test('how long a thought took, at least a second', () => {
    const times = { started_at: '2026-01-01T00:00:00.000Z', ended_at: '2026-01-01T00:00:00.200Z' }
    expect(buildReceipt(itemOf('agent_reasoning -', undefined, times)).label).toBe('Thought for 1 s')
    expect(buildReceipt(itemOf('agent_reasoning - in_progress', undefined, times)).label).toBe('Thinking')
    const ahead = { ...times, started_at: '2030-01-01T00:00:00.000Z' }
    expect(buildReceipt(itemOf('agent_reasoning -', undefined, ahead)).label).toBe('Thought for 1 s')
  })
})

test('A command keeps its whole text beside its description', () => {
  // Leading spaces and the last line break have to survive in `command`. Only the label is
  // shortened.
  const command = '  ls -la\npwd\n'
  const described = buildReceipt(itemOf('command_execution exec_shell', { command, description: 'Looks around' }))
  expect(described).toMatchObject({ command, monospace: false, label: 'Looks around' })
  // Without a description the label is the command itself, and only then is it set in monospace.
  expect(buildReceipt(itemOf('command_execution exec_shell', { command }))).toMatchObject({ command, monospace: true })
})

const denied = "edit_file failed: Failed to authorize tool execution: Tool 'edit_file' denied by user — Edit a.ts"
/**
 * Two ways of marking a list are mixed on purpose: `- ` and `2) `. Both lines are reasons, while
 * `so no` has no mark and must stay out of the outcome.
 */
const blocked = 'exec_shell failed: BLOCKED: Not that\nReasons:\n- It deletes\n2) It hurts\nso no'

describe('What went wrong stands behind the label', () => {
  // The outcome is what follows the step's own label. A plain failure has none, since its detail
  // tells the rest. A source that didn't load and a cancelled call are neutral although their
  // status is failed, and a refusal is failed although its status is completed. The blank reason
  // between `a` and `b` is left out.
  test.each<[item: string, more: Fields, tone: string, outcome: string | null, detail: string | null]>([
    ['tool_call edit_file failed', { summary: denied }, 'failed', 'Not approved', denied],
    ['tool_call run failed', { summary: blocked }, 'failed', 'Didn’t run: It deletes; It hurts', blocked],
    ['tool_call run failed', { metadata: { blocked: true } }, 'failed', 'Didn’t run', null],
    [
      'tool_call run failed',
      { detail: 'No', metadata: { blocked: true, reasons: ['a', ' ', 'b'] } },
      'failed',
      'Didn’t run: a; b',
      'No',
    ],
    [
      'tool_call fetch_url failed',
      { summary: 'fetch_url failed: Failed to execute tool: connection refused (os error 111)' },
      'neutral',
      "didn't load: connection refused",
      'fetch_url failed: Failed to execute tool: connection refused (os error 111)',
    ],
    ['tool_call run failed', { detail: 'Oh no' }, 'failed', null, 'Oh no'],
    ['tool_call run failed', { summary: 'Tool execution cancelled: by you' }, 'neutral', null, null],
    ['agent_message - completed', { metadata: { stop_reason: 'refusal' } }, 'failed', null, null],
    ['tool_call run in_progress', {}, 'working', null, null],
  ])('%s %j', (item, more, tone, outcome, detail) => {
    expect(buildReceipt(itemOf(item, undefined, more))).toMatchObject({ tone, outcome, detail })
  })
})

describe('A changed file tells its lines', () => {
  // Inside the hunk `--- old remark` is a removed line that itself begins with two dashes, and
  // `+++i;` is an added one. Taken for file headers they would be missed. Counted rightly, the
  // hunk has two added and two removed lines; the two headers above it and the last line count for
  // neither.
  const diff = '--- a/q.sql\n+++ b/q.sql\n@@ -1,2 +1,2 @@\n--- old remark\n-x\n+++i;\n+y\n\\ No newline'
  // 3.9 is cut to 3. With only `added: 9` known, both numbers are taken from the patch, so the 9
  // gives way to 2. Nothing is told for a tool that only reads, for a change still in progress,
  // for two zeros, or for a detail without a hunk.
  test.each<[item: string, more: Fields, outcome: string | null]>([
    ['file_change edit_file', { metadata: { added: 1200, lines_removed: 3.9 } }, '+1,200 −3'],
    ['file_change edit_file', { detail: diff, metadata: { added: 9 } }, '+2 −2'],
    ['tool_call write_file', { metadata: { diff } }, '+2 −2'],
    ['file_change edit_file', { detail: `Changed:\n- q.sql\n${diff}` }, '+2 −2'],
    ['tool_call read_file', { metadata: { diff } }, null],
    ['file_change edit_file in_progress', { detail: diff }, null],
    ['file_change edit_file', { metadata: { added: 0, removed: 0 } }, null],
    ['file_change edit_file', { detail: '+ no patch' }, null],
  ])('%s %j', (item, more, outcome) => {
    expect(buildReceipt(itemOf(item, undefined, more)).outcome).toBe(outcome)
  })
})

describe('The detail is what a person can use', () => {
  // The number with 20 digits can't be held exactly by a JavaScript number, so that JSON has to
  // stay in one line, untouched. The path is shown whole because the label has only its end. In
  // the last row the detail lacks the error number, so the summary is added below it.
  test.each<[why: string, item: EngineItem, detail: string | null, preview: object]>([
    [
      'without how it was allowed',
      itemOf('tool_call run', undefined, { detail: '[approval] by you\n\n  Failed to execute tool: No' }),
      'No',
      { mode: 'tail', lines: 5 },
    ],
    [
      'JSON in lines',
      itemOf('tool_call run', undefined, { detail: '{"a":[1]}' }),
      '{\n  "a": [\n    1\n  ]\n}',
      { mode: 'head', lines: 12 },
    ],
    [
      'long numbers as they are',
      itemOf('tool_call run', undefined, { detail: '{"id":12345678901234567890}' }),
      '{"id":12345678901234567890}',
      { mode: 'head', lines: 12 },
    ],
    ['the whole path', itemOf('tool_call read_file', { path: ' /a/b/c.ts ' }), '/a/b/c.ts', { mode: 'tail', lines: 5 }],
    [
      'the data that is no label',
      itemOf('tool_call -', undefined, { summary: '{"a":1}' }),
      '{\n  "a": 1\n}',
      { mode: 'head', lines: 12 },
    ],
    [
      'both texts, when one has the error number',
      itemOf('tool_call run failed', undefined, { detail: 'Gone', summary: 'No file (os error 2)' }),
      'Gone\nNo file (os error 2)',
      { mode: 'tail', lines: 10 },
    ],
  ])('%s', (_, item, detail, preview) => {
    expect(buildReceipt(item)).toMatchObject({ detail, preview })
  })

  test('A goal that ran out of tokens is told in our words', () => {
    // The whole sentence has to match, up to its full stop. The two numbers are all that is
    // carried over into the label.
    const summary = 'Goal over token budget (12 / 10 tokens) — continuing (unbounded); verify or /goal clear when done.'
    expect(buildReceipt(itemOf('status -', undefined, { summary }))).toMatchObject({
      label: 'Token target reached · 12 / 10',
      preview: { mode: 'full' },
    })
  })
})

// An exit code of 1.5 isn't an integer and is ignored, so the command is done. Being blocked wins
// even while the item is in progress. An error flag makes a completed command failed, and a
// cancelled call is recognised behind a blank line and `Error:`.
test.each<[item: string, more: Fields, state: string]>([
  ['command_execution run', { metadata: { exit_code: 2 } }, 'failed'],
  ['command_execution run', { metadata: { exit_code: 0 } }, 'done'],
  ['command_execution run', { metadata: { exit_code: 1.5 } }, 'done'],
  ['command_execution run in_progress', { metadata: { blocked: true } }, 'blocked'],
  ['command_execution run cancelled', {}, 'stopped'],
  ['command_execution run failed', { summary: '\nError: Tool execution cancelled: x' }, 'stopped'],
  ['command_execution run', { metadata: { is_error: true } }, 'failed'],
  ['command_execution run queued', {}, 'queued'],
])('%s %j is %s', (item, more, state) => {
  expect(execState(itemOf(item, undefined, more)).state).toBe(state)
})

describe('The steps of a turn in one line', () => {
  const read = (path: string) => itemOf('tool_call read_file', { path })
  // Without a path the step still counts as one changed file, but there is no name to tell.
  const edit = (path?: string) => itemOf('file_change edit_file', { path })
  const late = itemOf('tool_call fetch_url failed', undefined, { summary: 'timed out' })
  // Left out of the line because it is marked as internal, though its tool would otherwise be
  // told.
  const hidden = itemOf('tool_call read_file', undefined, { metadata: { visibility: 'internal' } })
  const search = itemOf('tool_call web_search', { query: 'x' })
  // Two reads of one path count as two files, while two edits of one path name it once. A
  // backslash separates folders as well. Sources that didn't load are told last, even when they
  // came first. The line is null when no step has anything to tell.
  test.each<[line: string | null, items: EngineItem[]]>([
    [null, [hidden, itemOf('agent_message -'), itemOf('tool_call agents/wait')]],
    ['Read 2 files · Searched the web', [read('a/b.ts'), search, read('a/b.ts')]],
    ['Wrote a.ts · Read b.ts', [edit('x/a.ts'), read('x\\b.ts'), edit('x/a.ts')]],
    ['Changed 2 files', [edit('x/a.ts'), edit()]],
    ['Changed a file', [edit()]],
    ["Ran npm test · 2 sources didn't load", [late, itemOf('command_execution x', { cmd: 'npm test' }), late]],
    ['Count sheep', [itemOf('tool_call count_sheep')]],
  ])('%s', (line, items) => expect(summarizeSteps(items)).toBe(line))
})

// A completed step has no such label, but a queued one does. A line break in a query is shown as a
// sign, so the label stays on one line. Of an address only the host is left, in lower case and
// without user, port or path. A tool without words of its own gives null.
test.each<[item: string, input: object | undefined, label: string | null]>([
  ['tool_call read_file completed', { path: 'a/b.ts' }, null],
  ['tool_call read_file queued', { path: 'a/b.ts' }, 'Reading b.ts…'],
  ['tool_call web_search in_progress', { query: 'two\nlines' }, "Searching the web for 'two ⏎ lines'…"],
  ['tool_call web.run in_progress', { open: [{ ref_id: 'turn0search1' }] }, 'Reading a page…'],
  ['tool_call fetch_url in_progress', { url: 'https://Ann@A.b:8/c' }, 'Reading a.b…'],
  ['tool_call computer in_progress', { screen: 'person' }, 'Using your screen…'],
  ['tool_call count_sheep in_progress', {}, null],
  ['agent_reasoning - in_progress', undefined, 'Thinking…'],
])('While %s %j runs: %s', (item, input, label) => expect(liveLabel(itemOf(item, input))).toBe(label))
