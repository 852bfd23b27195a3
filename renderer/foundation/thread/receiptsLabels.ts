/** What a step of the agent does, in a few words: the command, the verb and the file, the search. */
import { formatDuration } from '#renderer/foundation/texts/formats.ts'
import { capitalized } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { readableServer } from './mcpCard.ts'
import { clipFirstLine, foldToLine } from './receiptsText.ts'
import { screenLabel } from './screenLabel.ts'
import {
  actionField,
  firstEntryField,
  firstListedText,
  firstTextField,
  isTodoTool,
  itemTargetPath,
  itemToolInput,
  itemToolName,
  listLength,
  normalizeToolName,
  parseJsonText,
  shortPath,
  splitMcpToolName,
  type ToolInput,
} from './tools.ts'

/**
 * What a step is shown as, and whether it ran a command. With a description the two differ:
 * `label` holds the description, `command` still the whole command, and `monospace` is false.
 */
export interface ReceiptLabel {
  label: string
  /** The whole command, of a step that runs one. */
  command: string | undefined
  /** The label is the command itself. */
  monospace: boolean
  /** The item's summary is data; the label names the tool instead. */
  isData: boolean
}

/**
 * Tries a command without a description first, then a description, then the words for the item's
 * kind. An input with command "npm test" alone gives that text in monospace; with the description
 * "Run the tests" added, the description becomes the label and "npm test" stays in `command`.
 */
export function receiptLabel(item: EngineItem): ReceiptLabel {
  const input = itemToolInput(item)
  // Command and description are read only from steps that run something. Another tool's input may
  // have fields of the same names, and those must not turn it into a shell command.
  const runs = runsCommand(item, input)
  const command = runs ? firstTextField(input, ['command', 'cmd', 'script']) : undefined
  const description = runs ? firstTextField(input, ['description']) : undefined
  if (command && !description) return { label: clipFirstLine(command, 100), command, monospace: true, isData: false }

  const label = description ? clipFirstLine(description, 100) : labelOfKind(item, input)
  // The label may be cut to 100 characters, and cut JSON no longer parses, so the test for a
  // bracket looks at the label but the parsing takes the whole summary. Both must agree before the
  // label is replaced.
  const isData = /^[{[]/.test(label) && parseJsonText(item.summary) !== null
  const named = isData ? humanizeToolName(itemToolName(item) ?? item.kind) : label
  return { label: named, command, monospace: false, isData }
}

/**
 * Compared with normalized names, so a name added here must be in the form that normalizeToolName
 * returns.
 */
const shellTools = new Set(['exec_shell', 'task_shell_start', 'terminal_run', 'terminal/run'])

/**
 * An item of kind command_execution counts whatever its tool is called. A tool call counts only by
 * its name, and one without a name is looked up as an empty string.
 */
const runsCommand = (item: EngineItem, input: ToolInput | undefined) =>
  item.kind === 'command_execution' ||
  (item.kind === 'tool_call' && shellTools.has(normalizeToolName(itemToolName(item) ?? '', input)))

/**
 * Goes from the most specific wording to the plainest: each helper answers null when it has
 * nothing to say, and `??` passes on to the next. callLabel stands last for tool calls because it
 * gives a text for whatever name it gets.
 */
function labelOfKind(item: EngineItem, input: ToolInput | undefined): string {
  const name = itemToolName(item)
  const summary = clipFirstLine(item.summary, 100)
  // An MCP name is reduced to its tool part here. Without a name there is nothing to make
  // readable, so the summary stands in.
  const plainName = name === null ? summary : humanizeToolName(splitMcpToolName(name)?.tool ?? name)
  switch (item.kind) {
    case 'agent_reasoning':
      return thoughtLabel(item)
    case 'context_compaction':
      return item.status === 'failed'
        ? translate('receipts.context_compaction_failed')
        : translate('receipts.context_compacted')
    case 'command_execution':
      return plainName
    case 'file_change':
      return planLabel(name, input) ?? changeLabel(item, input) ?? plainName
    case 'tool_call':
      if (name === 'computer') return screenLabel(item, input) ?? summary
      return name === null
        ? summary
        : (planLabel(name, input) ?? toolActionSummary(name, input) ?? callLabel(name, input))
    default:
      return summary
  }
}

/** One that was cut off has an end too, and one that the clock says began after it took no time. */
function thoughtLabel({ status, started_at, ended_at }: EngineItem): string {
  // Date.parse of an empty string is NaN, so a missing start or end falls back to the "thinking"
  // text, just as a step in progress does.
  const took = status === 'in_progress' ? Number.NaN : Date.parse(ended_at ?? '') - Date.parse(started_at ?? '')
  // No thought is shown as shorter than a second: 300 ms becomes 1000, and so does an end that
  // lies 2 seconds before its start (-2000).
  return Number.isNaN(took)
    ? translate('presence.thinking')
    : translate('receipts.thought_for', { duration: formatDuration(Math.max(1000, took)) })
}

const verbPath = (verb: string, path: string) => translate('receipts.verb_path', { verb, path })

/**
 * Null without a path, so that the caller can fall back to the tool's name.
 */
function changeLabel(item: EngineItem, input: ToolInput | undefined): string | null {
  const path = itemTargetPath(item, input)
  if (!path) return null
  const name = itemToolName(item) ?? ''
  // The order decides for names that hold both words: "write" is looked for before "patch". A
  // missing name, or one with neither, reads as an edit.
  const verb: TextKey = name.includes('write')
    ? 'receipts.file.write'
    : name.includes('patch')
      ? 'receipts.file.patch'
      : 'common.edit'
  return verbPath(translate(verb), clipFirstLine(shortPath(path), 100))
}

/**
 * Three names have their own translations. Others only lose their underscores and get a capital,
 * so "exec_shell" becomes "Exec shell"; hyphens and slashes stay.
 */
export function humanizeToolName(name: string): string {
  if (name === 'agent') return translate('receipts.tool.agent')
  if (name === 'read') return translate('receipts.tool.read')
  if (name === 'read_file') return translate('receipts.tool.read_file')
  return capitalized(name).replaceAll('_', ' ')
}

/**
 * A missing or empty value leaves the head as it is, which lets callers nest this without
 * checking.
 */
const withValue = (head: string, value: string | undefined) =>
  value ? translate('context.p0_p1', { p0: head, p1: value }) : head

const isAgentTool = (name: string) => name === 'agent' || name === 'spawn_agent' || name.startsWith('agents/')
const boardActions = ['post_board', 'read_board', 'wait_board', 'plan', 'switch_model']

/** Of a tool that nobody has words for. */
function callLabel(name: string, input: ToolInput | undefined): string {
  // Only an action from the list is put into words, and only for `agent`; other values of the
  // field never reach the label.
  const action = boardActions.find((action) => name === 'agent' && input?.action === action)
  const fields = isAgentTool(name)
    ? ['title', 'name', 'model', 'summary', 'message', 'prompt']
    : ['path', 'query', 'pattern', 'url', 'name', 'command', 'prompt']
  const value = firstTextField(input, fields)
  // Nested, so that the action comes before the value: an `agent` call with action "read_board"
  // and title "Docs" reads as the agent's name with "Read board", and that in turn with "Docs".
  return withValue(
    withValue(humanizeToolName(name), action && humanizeToolName(action)),
    value && clipFirstLine(value, 60),
  )
}

/**
 * Null means that the tool keeps no plan, and the callers' `??` chains rely on it. A plan without
 * steps is named by its title alone, not with a count of zero.
 */
export function planLabel(name: string | null, input?: ToolInput): string | null {
  if (isTodoTool(name)) return translate('plans.task_steps', { count: listLength(input, 'todos') })
  if (name !== 'update_plan') return null
  const title = firstTextField(input, ['title', 'objective']) ?? translate('plans.controls.plan')
  const steps = listLength(input, 'plan')
  return steps ? translate('plans.plan_steps', { title, steps }) : translate('plans.plan', { title })
}

/**
 * Passes undefined and the empty string through untouched, so callers can still test the result
 * for a value.
 */
const folded = (text: string | undefined) => text && foldToLine(text)

/** With the file's name, and without one. */
const fileActions = new Map<string, [named: TextKey, unnamed: TextKey]>([
  ['write_file', ['conversation.approval.summary.write_path', 'conversation.approval.summary.write_file']],
  ['edit_file', ['conversation.approval.summary.edit_path', 'conversation.approval.summary.edit_file']],
  ['fim_edit', ['conversation.approval.summary.edit_path', 'conversation.approval.summary.edit_file']],
  ['read_file', ['conversation.approval.summary.read_path', 'conversation.approval.summary.read_file']],
  ['list_dir', ['conversation.approval.summary.list_path', 'conversation.approval.summary.list_workspace']],
])

/** What a call does, for the tools that most agents have. Null for all others. */
export function toolActionSummary(toolName: string, input?: ToolInput): string | null {
  // The raw name is not used below this line: the file table, the switch and the MCP split all
  // take the normalized one.
  const name = normalizeToolName(toolName, input)
  const words = (...keys: string[]) => folded(firstTextField(input, keys))
  const path = (...keys: string[]) => folded(shortPath(firstTextField(input, keys) ?? ''))

  const file = fileActions.get(name)
  if (file) {
    const named = path('path', 'file_path')
    return named ? translate(file[0], { path: named }) : translate(file[1])
  }
  switch (name) {
    case 'exec_shell':
    case 'task_shell_start': {
      const command = words('command', 'cmd')
      return command
        ? translate('conversation.approval.summary.run_command', { command })
        : translate('conversation.approval.summary.run_shell')
    }
    case 'apply_patch':
      return translate('conversation.approval.summary.apply_patch')
    // The helper for paths can return an empty string where no folder was given. searchLabel
    // treats that like a missing one.
    case 'grep_files': {
      const pattern = words('pattern', 'query', 'regex', 'text', 'q')
      const label = searchLabel(translate('nav.search'), pattern, path('path', 'dir', 'directory'))
      return label ?? translate('files.search_text')
    }
    case 'file_search': {
      const verb = translate('files.filter')
      return searchLabel(verb, words('pattern', 'query', 'glob', 'name'), path('path', 'dir', 'directory')) ?? verb
    }
    case 'fetch_url':
    case 'web.fetch':
    case 'web_fetch': {
      const url = words('url') ?? folded(actionField(input, 'url'))
      return url
        ? translate('conversation.approval.summary.fetch_url', { url })
        : translate('conversation.approval.summary.fetch_page')
    }
    case 'web_search': {
      const query = folded(webQuery(input))
      return query
        ? translate('conversation.approval.summary.search_query', { query })
        : translate('conversation.approval.summary.search_web')
    }
    case 'web.run':
    case 'web_run':
      return browseLabel(input)
    case 'remember':
      return translate('receipts.remember')
    case 'forget':
      return translate('receipts.forget')
    case 'prune_context':
      return translate('receipts.context_compacted')
    case 'workflow':
      // A workflow's own name goes first; the path of its source is only asked for when there is
      // no name.
      return withValue(humanizeToolName(name), words('workflow', 'name') ?? path('source_path', 'path', 'file_path'))
    case 'execute_tools': {
      const code = firstTextField(input, ['description', 'summary', 'code', 'script'])
      // Code is clipped to its first line here, while `words` would fold all lines into one.
      return withValue(humanizeToolName(name), code && clipFirstLine(code, 60))
    }
  }
  // Reached only by tools that the switch doesn't know. Null sends labelOfKind on to callLabel.
  const mcp = splitMcpToolName(name)
  if (!mcp) return null
  const values = { tool: humanizeToolName(mcp.tool), server: readableServer(mcp.server) }
  return translate('conversation.approval.summary.mcp_tool', values)
}

/**
 * With both parts the folder stands beside the pattern; with one, the verb takes that one. Null
 * leaves the wording for an unspecific search to the caller.
 */
function searchLabel(verb: string, pattern: string | undefined, folder: string | undefined): string | null {
  if (pattern && folder) return translate('common.pair', { a: verbPath(verb, pattern), b: folder })
  const only = pattern || folder
  return only ? verbPath(verb, only) : null
}

/**
 * Looks for a single query first, then for the first of a list, then inside an action. The live
 * line of a running search uses it too.
 */
export const webQuery = (input: ToolInput | undefined) =>
  firstTextField(input, ['query', 'q']) ??
  firstListedText(input, ['queries', 'search_queries']) ??
  actionField(input, 'query')

/** What one call can ask of the web, all at once; the first of it names the step. */
const webActions: [list: string, field: string, key: TextKey, name: string][] = [
  ['search_query', 'q', 'conversation.approval.summary.search_query', 'query'],
  ['image_query', 'q', 'conversation.approval.summary.image_query', 'query'],
  ['open', 'ref_id', 'conversation.approval.summary.open_target', 'target'],
  ['find', 'pattern', 'conversation.approval.summary.find_on_page', 'pattern'],
]

/**
 * The order of webActions decides, not the order within the call. Two entries in `search_query`
 * and one in `open` give the first query and "1 more"; the opened page isn't mentioned.
 */
function browseLabel(input: ToolInput | undefined): string {
  for (const [list, field, key, name] of webActions) {
    const value = firstEntryField(input, list, field)
    if (!value) continue
    const label = translate(key, { [name]: foldToLine(value) })
    // Only entries of the same list count as more, less the one already named. Finds are never
    // counted.
    const more = list === 'find' ? 0 : listLength(input, list) - 1
    return more > 0 ? label + translate('conversation.approval.summary.more', { count: more }) : label
  }
  return translate('conversation.approval.summary.browse')
}
