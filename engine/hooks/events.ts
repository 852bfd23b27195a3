/** What hooks can wait for, and which of them a happening is for. */
import type { Hook } from './readHooks.ts'

/** Those that happen in this version. Files may name others, for other programs or for later. */
export const hookEvents = [
  'session_start',
  'session_end',
  'session_idle',
  'session_busy',
  'session_error',
  'message_submit',
  'tool_call_before',
  'tool_call_after',
  'mode_change',
  'turn_end',
  'on_error',
  'waiting_for_user',
  'pre_compact',
] as const
export type HookEvent = (typeof hookEvents)[number]

export const isHookEvent = (event: string): event is HookEvent => (hookEvents as readonly string[]).includes(event)

export interface Happening {
  event: HookEvent
  mode: 'plan' | 'agent'
  tool?: { name: string; category: ToolCategory }
}

export type ToolCategory = 'read' | 'edit' | 'command' | 'connector' | 'other'

const categories: Record<string, ToolCategory> = {
  ...{ read_file: 'read', list_dir: 'read', grep_files: 'read', read_skill: 'read' },
  ...{ edit_file: 'edit', write_file: 'edit', exec_shell: 'command' },
}

export const categoryOf = (tool: string): ToolCategory =>
  categories[tool] ?? (tool.startsWith('mcp_') ? 'connector' : 'other')

/** Other words that people use for the same. */
const sameCategory: Record<string, ToolCategory> = {
  ...{ file_read: 'read', search: 'read', write: 'edit', file: 'edit', file_write: 'edit', file_edit: 'edit' },
  ...{ shell: 'command', execute: 'command', mcp: 'connector' },
}

const conditions = ['mode', 'tool_name', 'tool_category']

/** Whether a hook names a condition that nobody here knows: then it never holds. */
export const isLost = ({ matcher, condition }: Hook) =>
  !matcher && condition !== null && !conditions.includes(String(condition.type))

export function isFor({ event, matcher, condition }: Hook, { mode, tool, ...happening }: Happening): boolean {
  if (event !== happening.event) return false
  if (matcher) return !tool || fits(matcher, tool.name)
  if (!condition) return true
  const { type, name, category, mode: wanted } = condition as Record<string, string>
  if (type === 'mode') return wanted === mode
  if (type === 'tool_name') return !tool || fits(String(name ?? ''), tool.name)
  if (type === 'tool_category') return !tool || (sameCategory[category!] ?? category) === tool.category
  return false
}

/** Names, with "|" between them. "*" stands for any letters. */
const fits = (pattern: string, name: string) =>
  pattern.split(/[|,]/).some((one) => {
    const [first = '', ...others] = one.trim().toLowerCase().split('*')
    const given = name.toLowerCase()
    if (!others.length) return first === given
    const last = others.pop()!
    if (!given.startsWith(first) || !given.endsWith(last) || given.length < first.length + last.length) return false
    let at = first.length
    return others.every((part) => {
      const found = given.indexOf(part, at)
      at = found + part.length
      return found >= 0 && at <= given.length - last.length
    })
  })
