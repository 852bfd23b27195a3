/** Some Engines report a call and its result as two items. The transcript shows them as one. */
import type { EngineItem } from '#core/engine/conversation.ts'
import { toolUseId } from './tools.ts'

const callOf = ({ metadata }: EngineItem) =>
  typeof metadata?.tool_result_for === 'string' ? metadata.tool_result_for : null

/**
 * Results are collected first, so a result finds its call wherever it stands in the list. If two
 * results name the same call, the later one counts.
 */
export function pairToolResults(items: readonly EngineItem[]): EngineItem[] {
  const results = new Map<string, EngineItem>()
  for (const item of items) {
    const call = callOf(item)
    if (call !== null) results.set(call, item)
  }
  if (!results.size) return [...items]

  // A call that has its own input is whole by itself.
  const isHalf = (item: EngineItem) => results.has(toolUseId(item) ?? '') && !item.metadata?.tool_input
  // Only calls that are really in the list get here. A result whose call is missing, or is whole
  // by itself, therefore stays an item of its own.
  const paired = new Set(items.filter(isHalf).map(toolUseId))
  return items.flatMap((item) => {
    if (paired.has(callOf(item) ?? '')) return []
    return isHalf(item) ? [joined(item, results.get(toolUseId(item)!)!)] : [item]
  })
}

const passedOn = ['content_blocks', 'exit_code', 'duration_ms', 'approval']

/**
 * Such a call has its input in `detail`. That moves to `tool_input`, because the result's text
 * takes its place.
 */
function joined(call: EngineItem, result: EngineItem): EngineItem {
  const given = result.metadata ?? {}
  return {
    ...call,
    kind: call.kind === 'tool_call' ? toolKindFor(String(call.metadata?.tool_name ?? '')) : call.kind,
    status: result.status,
    summary: result.summary,
    detail: result.detail,
    ended_at: result.ended_at,
    metadata: {
      ...call.metadata,
      tool_input: call.detail ?? '',
      is_error: given.is_error,
      ...Object.fromEntries(passedOn.filter((key) => key in given).map((key) => [key, given[key]])),
    },
  }
}

export function toolKindFor(toolName: string) {
  const name = toolName.toLowerCase()
  if (['exec_shell', 'exec_shell_wait', 'exec_shell_interact'].includes(name)) return 'command_execution'
  return /patch|write|edit/.test(name) ? 'file_change' : 'tool_call'
}
