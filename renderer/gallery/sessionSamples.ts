/** Sessions, tasks and results that never were. */
import type { TaskItem } from '#renderer/composer/status/taskRules.ts'
import { mcpCardOf } from '#renderer/foundation/thread/mcpCard.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import type { SessionSummary, SuggestedTask } from '#renderer/transcript/agents/sessions.ts'

/**
 * `useSampleStart` begins with this as its only suggestion. Once started, its `id` and `title` go
 * over to the running session, while the reference, the source and the description are dropped.
 */
export const suggestion: SuggestedTask = {
  id: 'resume-uploads',
  title: 'Resume uploads after a lost connection',
  reference: 'TIDE-142',
  suggestedBy: 'Issue tracker',
  description:
    'Large uploads start from zero when the connection drops. Ask the server for its offset and go on there.',
}

/**
 * `satisfies` checks each entry against `SessionSummary` but keeps the exact keys, so
 * `sessions.running` is known to exist and a misspelled key doesn't compile. Annotated as a
 * `Record`, any key would pass.
 */
export const sessions = {
  running: { id: 'running', title: 'Port the settings page', state: 'running', detail: null },
  needsYou: { id: 'needs-you', title: 'Index the audit table', state: 'needs-you', detail: 'Wants to run a migration' },
  ready: { id: 'ready', title: 'Explain the retry queue', state: 'ready', detail: 'Three files read' },
  blocked: { id: 'blocked', title: 'Speed up the cold start', state: 'blocked', detail: 'Two tests fail' },
  resting: { id: 'resting', title: 'Check dependencies nightly', state: 'resting', detail: null, cloud: true },
} satisfies Record<string, SessionSummary>

export const runningWord = 'Running the tests'
export const finishedWord = 'Finished'
/**
 * 596 seconds, that is 9 minutes and 56 seconds: just short of ten minutes.
 */
export const WORKED_MS = 596_000

/**
 * Every status occurs: two of five are completed, one is in progress and two are pending.
 */
export const tasks: TaskItem[] = [
  { content: 'Find where an upload starts over', status: 'completed' },
  { content: 'Ask the server for its offset', status: 'completed' },
  { content: 'Send only what is missing', status: 'in_progress' },
  { content: 'Test with a dropped connection', status: 'pending' },
  { content: 'Describe it in the changelog', status: 'pending' },
]

/**
 * Both answers can be chosen, but their handlers are empty, so nothing follows.
 */
export const nextStep = {
  recap: 'Uploads now go on from the last whole chunk. The tests pass, also with a connection that drops twice.',
  question: 'Should downloads resume in the same way?',
  answers: [
    { label: 'Yes, do that next', onSelect() {} },
    { label: 'No, open the pull request', onSelect() {} },
  ],
}

/**
 * The body holds markup as plain text. Put into a page as HTML, its `b` would turn bold and its
 * `img` would open an alert; shown as text, the tags stay readable.
 */
const issue = {
  number: 142,
  title: 'Large uploads start from zero',
  state: 'open',
  html_url: 'https://code.example/tidepool/issues/142',
  user: { login: 'mira', id: 7, avatar_url: 'https://code.example/mira.png' },
  labels: [{ name: 'bug' }, { name: 'uploads' }],
  comments: 3,
  locked: false,
  created_at: '2026-03-02T09:30:00Z',
  body: 'Seen with <b>every</b> file over 2 GB. <img src="x" onerror="alert(1)">',
}

/**
 * Nobody assigned stays null and isn't wrapped, so 'TIDE-150' has `assignee: null` where
 * 'TIDE-142' has an object with the name 'Mira'.
 */
const ticket = (id: string, title: string, status: string, assignee: string | null) => ({
  id,
  title,
  status,
  priority: { value: 2, name: 'High' },
  assignee: assignee === null ? null : { name: assignee },
  url: `https://tickets.example/${id}`,
})

/**
 * One page of a longer list: three of twelve are here, so nine are left, which `hasNextPage` has
 * to agree with.
 */
const tickets = {
  issues: [
    ticket('TIDE-142', 'Resume uploads', 'In Progress', 'Mira'),
    ticket('TIDE-143', 'Show the time that is left', 'Todo', 'Jonas'),
    ticket('TIDE-150', 'Limit parallel chunks', 'Backlog', null),
  ],
  hasNextPage: true,
  totalCount: 12,
}

/**
 * The payload is turned into JSON twice, first as the text of a content block, then with
 * everything around it as `detail`. Whoever reads it has to parse twice as well.
 */
function resultOf(tool: string, payload: object): EngineItem {
  // The same id serves the item, the call and the result, which ties them together. It is made
  // from the tool alone, so two results of one tool would share it.
  const id = `gallery-${tool}`
  return {
    id,
    turn_id: 'gallery',
    kind: 'tool_call',
    status: 'completed',
    summary: tool,
    detail: JSON.stringify({ content: [{ type: 'text', text: JSON.stringify(payload) }] }),
    metadata: { tool_name: tool, tool_use_id: id, tool_result_for: id, is_error: false },
  }
}

const results = [resultOf('mcp_github_issue_read', issue), resultOf('mcp_linear_list_issues', tickets)]

/**
 * Runs once, when the module loads. An item that yields no card is dropped without leaving a gap,
 * so this list can be shorter than `results`.
 */
export const connectorCards = results.flatMap((item) => {
  const card = mcpCardOf(item)
  return card ? [{ id: item.id, card }] : []
})
