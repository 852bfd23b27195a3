/** What an item of the Engine stands for: which tool ran, what kind of step that is, how it ended, which file it took. */
import type { EngineItem } from '#core/engine/conversation.ts'
import { isRecord } from '#core/records/open.ts'
import { firstOf } from './receiptsText.ts'
import type { ToolCategory } from './types.ts'

export type ToolInput = Record<string, unknown>

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)
export const isWritten = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

export const itemToolName = (item: EngineItem) => textOrNull(item.metadata?.tool_name)

/** The id of the call. It ties questions, approvals and the reviewer's blocks to the item. */
export const toolUseId = (item: EngineItem) => textOrNull(item.metadata?.tool_use_id)

/** A text that can only be an object or a list, read as JSON. */
export function parseJsonText(text: unknown): unknown {
  if (typeof text !== 'string' || !/^\s*[[{]/.test(text)) return null
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

export function itemToolInput(item: EngineItem): ToolInput | undefined {
  const input = parseJsonText(item.metadata?.tool_input)
  return isRecord(input) ? input : undefined
}

/** The first of the fields with something written in it, as it is. */
export const firstTextField = (input: ToolInput | undefined, keys: readonly string[]) =>
  keys.map((key) => input?.[key]).find(isWritten)

/** The first text in the first of the lists that has one. */
export function firstListedText(input: ToolInput | undefined, keys: readonly string[]) {
  for (const key of keys) {
    const list = input?.[key]
    const text = Array.isArray(list) ? list.find(isWritten) : undefined
    if (text) return text.trim()
  }
  return undefined
}

export function actionField(input: ToolInput | undefined, key: string) {
  const value = isRecord(input?.action) ? input.action[key] : undefined
  return isWritten(value) ? value.trim() : undefined
}

export function firstEntryField(input: ToolInput | undefined, list: string, field: string) {
  const entries = input?.[list]
  const first = Array.isArray(entries) && isRecord(entries[0]) ? entries[0][field] : undefined
  return isWritten(first) ? first.trim() : undefined
}

export function listLength(input: ToolInput | undefined, key: string) {
  const list = input?.[key]
  return Array.isArray(list) ? list.length : 0
}

const aliases = new Map([
  ['read', 'read_file'],
  ['write', 'write_file'],
  ['edit', 'edit_file'],
  ['brellum_web_search', 'web_search'],
  ['web_search_call', 'web_search'],
  ['brellum_read_url', 'fetch_url'],
])

const shell = new Map([
  ['', 'exec_shell'],
  ['run', 'exec_shell'],
  ['wait', 'exec_shell_wait'],
  ['interact', 'exec_shell_interact'],
  ['cancel', 'exec_shell_cancel'],
])

/** Tools that do several things, and say which in their input's `action`. */
const grouped = new Map([
  ['bash', shell],
  ['Bash', shell],
  [
    'File',
    new Map([
      ['', 'read_file'],
      ['read', 'read_file'],
      ['list', 'list_dir'],
      ['search_name', 'file_search'],
      ['search_content', 'grep_files'],
      ['write', 'write_file'],
      ['edit', 'edit_file'],
      ['patch', 'apply_patch'],
    ]),
  ],
  [
    'Git',
    new Map([
      ['', 'git_status'],
      ['status', 'git_status'],
      ['diff', 'git_diff'],
      ['log', 'git_log'],
      ['show', 'git_show'],
      ['blame', 'git_blame'],
    ]),
  ],
  [
    'Run',
    new Map([
      ['', 'run_tests'],
      ['tests', 'run_tests'],
      ['verifiers', 'run_verifiers'],
    ]),
  ],
  [
    'Web',
    new Map([
      ['', 'web_search'],
      ['search', 'web_search'],
      ['fetch', 'fetch_url'],
    ]),
  ],
])

/** One name for what agents and models call differently. */
export function normalizeToolName(name: string, input?: ToolInput) {
  const action = typeof input?.action === 'string' ? input.action.trim().toLowerCase() : ''
  return aliases.get(name) ?? grouped.get(name)?.get(action) ?? name
}

const todoTools = new Set([
  'todo_write',
  'work_update',
  'TodoWrite',
  'todo',
  'todos',
  'checklist_write',
  'checklist_update',
])

export const isTodoTool = (name: unknown) => typeof name === 'string' && todoTools.has(name)

export function isPlanTool(item: EngineItem) {
  const name = itemToolName(item)
  return (item.kind === 'tool_call' || item.kind === 'file_change') && (isTodoTool(name) || name === 'update_plan')
}

const polls = new Set(['wait', 'peek', 'status', 'roster', 'list', 'read_board', 'wait_board'])

/** A call that only looks how other agents are doing. */
export function isAgentPollCall(item: EngineItem) {
  const name = item.kind === 'tool_call' ? itemToolName(item) : null
  if (name?.startsWith('agents/')) return polls.has(name.slice('agents/'.length))
  const action = name === 'agent' ? itemToolInput(item)?.action : null
  return typeof action === 'string' && polls.has(action)
}

const categories = new Map<string, ToolCategory>(
  Object.entries({
    search: ['web_search'],
    browse: ['web.run', 'web_run', 'fetch_url', 'web.fetch', 'web_fetch'],
    read: ['read_file', 'read_media'],
    explore: ['list_dir', 'file_search', 'grep_files', 'git_status', 'git_diff', 'git_log', 'git_show', 'git_blame'],
    write: ['write_file', 'edit_file', 'apply_patch', 'fim_edit'],
    screen: ['computer'],
    run: [
      'exec_shell',
      'exec_shell_wait',
      'exec_shell_interact',
      'exec_shell_cancel',
      'task_shell_start',
      'run_tests',
      'run_verifiers',
      'workflow',
      'execute_tools',
    ],
  }).flatMap(([category, names]) => names.map((name) => [name, category as ToolCategory] as const)),
)

/** Null for what is no step of the agent's work. */
export function toolCategory(item: EngineItem): ToolCategory | null {
  if (isPlanTool(item)) return 'other'
  if (item.kind === 'command_execution') return 'run'
  if (item.kind === 'file_change') return 'write'
  if (item.kind !== 'tool_call') return null
  const input = itemToolInput(item)
  const name = normalizeToolName(itemToolName(item) ?? '', input)
  const asks = input?.search_query ?? input?.image_query ?? null
  if ((name === 'web.run' || name === 'web_run') && asks !== null) return 'search'
  return categories.get(name) ?? 'other'
}

const harmless = new Set<ToolCategory | null>([null, 'read', 'search', 'explore', 'browse'])

/** A step that can have changed files. What a tool of others does, nobody knows beforehand. */
export const mayChangeFiles = (item: EngineItem) => !harmless.has(toolCategory(item)) && !isPlanTool(item)

/** The item isn't done. */
export const isLive = ({ status }: { status: string }) => status === 'in_progress' || status === 'queued'

export const isCancelledToolItem = ({ status }: { status: string }) =>
  ['interrupted', 'canceled', 'cancelled'].includes(status)

/** It has brought a page of its own, for the person to look at and to use. */
export const bringsApp = ({ metadata }: EngineItem) => typeof metadata?.app === 'string'

export interface FactOfCall {
  id: string
  revision: number
  text: string
  isForgotten: boolean
}

/** What a call has made the agent remember from now on, or forget. */
export function factOfCall(item: EngineItem): FactOfCall | null {
  const fact = isRecord(item.metadata?.fact) ? item.metadata.fact : {}
  const { id, revision } = fact
  const text = itemToolInput(item)?.fact
  if (typeof id !== 'string' || typeof revision !== 'number' || typeof text !== 'string') return null
  return { id, revision, text, isForgotten: itemToolName(item) === 'forget' }
}

/** A command, a server perhaps, that has outlived its turn. */
export const isLeftRunning = ({ metadata }: EngineItem): boolean => metadata?.left_running === true

export const isErrorFlagged = (item: EngineItem) => item.metadata?.is_error === true

export const isItemUnsuccessful = (item: EngineItem) =>
  ['failed', 'interrupted', 'canceled'].includes(item.status) || item.kind === 'error' || isErrorFlagged(item)

/** The words with which a model's provider says that it wouldn't answer. */
export const isRefusalReason = (text: unknown) =>
  typeof text === 'string' &&
  ['refusal', 'content_filter', 'incomplete:content_filter'].includes(text.trim().toLowerCase())

export const isRefusedItem = ({ metadata }: EngineItem) =>
  metadata?.content_filter_refusal === true || isRefusalReason(metadata?.stop_reason) || isWritten(metadata?.refusal)

export function itemApprovalState({ metadata }: EngineItem): 'allowed' | null {
  const decision = isRecord(metadata?.approval) ? metadata.approval.decision : null
  return decision === 'approved_by_user' || decision === 'approved_with_policy' ? 'allowed' : null
}

const somebodyForbade = /approval|approve|policy|posture|sandbox|cancel|permission|not allowed/
const networkFailed =
  /timed out|timeout|connection refused|connection reset|could not resolve|failed to resolve|dns error|too many redirects|error sending request/

/** A page or search that didn't load. That is the web's fault, so it never looks like a failure of the agent. */
export function isSourceUnavailable(item: EngineItem) {
  if (!isItemUnsuccessful(item) || item.kind === 'error') return false
  if (item.status !== 'failed' && item.status !== 'completed') return false
  const category = toolCategory(item)
  if (category !== 'search' && category !== 'browse') return false
  const text = firstOf(`${item.summary}\n${item.detail ?? ''}`, 600).toLowerCase()
  if (somebodyForbade.test(text)) return false
  return networkFailed.test(text) || (/http|status/.test(text) && /(?<![a-z0-9])[45][0-9]{2}(?![a-z0-9])/.test(text))
}

/** The file that a call is about, as the agent wrote it. */
export const itemTargetPath = (item: EngineItem, input?: ToolInput) =>
  firstTextField(input, ['path', 'file_path', 'filename', 'file', 'source_path']) ?? item.artifact_refs?.[0] ?? null

export const itemPath = (item: EngineItem) =>
  isPlanTool(item) ? null : itemTargetPath(item, itemToolInput(item))?.trim() || null

export const changedFilePath = (item: EngineItem) =>
  item.kind === 'file_change' && item.status === 'completed' ? itemPath(item) : null

export const fileBaseName = (path: string) => path.split(/[/\\]/).findLast(Boolean) ?? path

/** The last two names of a path. */
export function shortPath(path: string) {
  const whole = path.trim().replaceAll('\\', '/').replace(/\/+$/, '')
  return whole ? whole.split('/').filter(Boolean).slice(-2).join('/') || whole : path.trim()
}

/** "mcp_server_tool_name" is the tool "tool_name" of "server". */
export function splitMcpToolName(name: string): { server: string; tool: string } | null {
  const [, server, tool] = /^mcp_([^_]+)_(.+)$/s.exec(name) ?? []
  return server && tool ? { server, tool } : null
}

/** Read off the text, which may be cut and so no whole address. */
export function urlHost(url: string): string | null {
  const [, authority] = /^https?:\/\/([^/?#]*)/.exec(url) ?? []
  return authority?.split('@').at(-1)?.split(':')[0]?.toLowerCase() || null
}

const denial = /^\s*(?:\S+ failed: )?(?:Failed to authorize tool execution: )?Tool '[^']*' denied by user — /

/** The person said no. */
export const isDenied = ({ summary }: EngineItem) => denial.test(summary)

/** What it was that they said no to. */
export const withoutDenial = (summary: string) => summary.replace(denial, '')
