/** What a tool's row is to the transcript: routine or worth a look, asked about, stopped before it ran. */
import { itemMediaRefs } from '#renderer/content/media/refs.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { remembered } from '#renderer/foundation/thread/identity.ts'
import { execState } from '#renderer/foundation/thread/receipts.ts'
import {
  bringsApp,
  isErrorFlagged,
  isLeftRunning,
  isLive,
  itemToolName,
  toolCategory,
  toolUseId,
} from '#renderer/foundation/thread/tools.ts'
import type { ApprovalView, ToolCategory, ToolRow } from '#renderer/foundation/thread/types.ts'

const routineCategories = new Set<ToolCategory | null>(['read', 'explore', 'search', 'browse', 'run'])

/** It went well, changed nothing and left nothing to look at. */
export const isRoutineTool = remembered(({ item, receipt, autoReviewBlock }: ToolRow): boolean => {
  if (!isLive(item) && item.status !== 'completed') return false
  if (receipt.tone === 'failed' || autoReviewBlock || execState(item).state === 'failed') return false
  if (isErrorFlagged(item) || item.metadata?.blocked === true || item.metadata?.mutation) return false
  if (item.artifact_refs?.length || itemMediaRefs(item).length || bringsApp(item) || isLeftRunning(item)) return false
  const category = toolCategory(item)
  if (category === 'run' && item.status === 'in_progress') return false
  return itemToolName(item) === 'tool_search' || routineCategories.has(category)
})

/** The row that an approval is about. One that names no call is known by its command alone. */
export function toolRowForApproval(rows: readonly ToolRow[], { toolCallId, command }: ApprovalView): ToolRow | null {
  if (toolCallId) return rows.find(({ item }) => toolUseId(item) === toolCallId) ?? null
  const only = rows.length === 1 ? rows[0]! : null
  const asked = command?.trim()
  return asked && only?.receipt.command?.trim() === asked ? only : null
}

const joint = ' · '

/** The row of a command that a rule of safety stopped. */
export const relabelBlockedTool = remembered((row: ToolRow): ToolRow => {
  const { label: told, outcome } = row.receipt
  const base = outcome && told.endsWith(outcome) ? withoutEnd(withoutEnd(told, outcome), joint) : told
  const saysWhy = outcome && told !== translate('receipts.blocked_plain', { label: base })
  const label = saysWhy ? told : translate('tool.blocked_row', { label: base })
  const rest = label.startsWith(base) ? label.slice(base.length) : ''
  const remark = rest.startsWith(joint) ? rest.slice(joint.length) : rest
  return {
    ...row,
    receipt: { ...row.receipt, label, outcome: remark || null, detail: translate('tool.blocked_command') },
  }
})

const withoutEnd = (text: string, end: string) => (text.endsWith(end) ? text.slice(0, -end.length) : text)
