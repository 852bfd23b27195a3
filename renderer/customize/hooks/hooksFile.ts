/** The folder's own file of hooks, as the page shows and changes it. */
import { parse, type TomlTable } from 'smol-toml'
import { isRecord } from '#core/records/open.ts'

/** What the Engine tells hooks of. A file may name more, for other programs or for later. */
export const HOOK_EVENTS = [
  'session_start',
  'session_end',
  'message_submit',
  'tool_call_before',
  'tool_call_after',
  'mode_change',
  'on_error',
  'turn_end',
  'session_idle',
  'session_error',
  'waiting_for_user',
  'session_busy',
  'pre_compact',
] as const

export const USUAL_EVENT = 'tool_call_before'

/** What the person can write about a hook. */
export interface HookForm {
  name: string
  event: string
  matcher: string
  command: string
}

export interface HookEntry extends HookForm {
  /** Its place in the file, where others may stand that can't be read. */
  at: number
  background: boolean
  timeout_secs: number
}

/** Where each kind of condition has its word. */
const conditions: Readonly<Record<string, string>> = { tool_name: 'name', tool_category: 'category', mode: 'mode' }

const wordOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

const conditionKey = (condition: unknown) =>
  isRecord(condition) && typeof condition.type === 'string' && Object.hasOwn(conditions, condition.type)
    ? conditions[condition.type]
    : undefined

/** Which calls a hook is for, in a word. */
export function hookMatcherText({ matcher, condition }: { matcher?: unknown; condition?: unknown }): string {
  const key = conditionKey(condition)
  return wordOf(matcher) || (key ? wordOf((condition as Record<string, unknown>)[key]) : '')
}

export type HooksDocument = TomlTable

/** Large numbers stay what they are. Throws at what is no TOML. */
export const readDocument = (text: string): HooksDocument => parse(text, { integersAsBigInt: 'asNeeded' })

export const hooksOf = ({ hooks }: HooksDocument): readonly unknown[] => (Array.isArray(hooks) ? hooks : [])

/** Null for a file that can't be read: it is left alone. */
export function parseHooksFile(text: string): HookEntry[] | null {
  let document: HooksDocument
  try {
    document = readDocument(text)
  } catch {
    return null
  }
  return hooksOf(document).flatMap((hook, at) => {
    if (!isRecord(hook)) return []
    const { event, command, background, timeout_secs: seconds } = hook
    if (!wordOf(event) && !wordOf(command)) return []
    return {
      at,
      name: wordOf(hook.name),
      event: wordOf(event) || USUAL_EVENT,
      matcher: hookMatcherText(hook),
      command: typeof command === 'string' ? command : '',
      background: background === true,
      timeout_secs: typeof seconds === 'number' ? seconds : 0,
    }
  })
}

/** The hook's table with what the person wrote. Whatever else stands there stays. */
export function withForm(table: Record<string, unknown>, form: HookForm): TomlTable {
  const matcher = form.matcher.trim()
  const next = { ...table }
  for (const key of ['name', 'event', 'command'] as const) {
    const text = form[key].trim()
    if (!text) delete next[key]
    else if (text !== wordOf(table[key])) next[key] = text
  }
  if (matcher !== hookMatcherText(table)) {
    delete next.matcher
    if (matcher) next.condition = { type: 'tool_name', name: matcher }
    else if (conditionKey(next.condition)) delete next.condition
  }
  return next as TomlTable
}
