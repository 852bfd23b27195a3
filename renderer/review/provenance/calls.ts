/** The calls of conversations that may have changed files. Of the rest of a conversation nothing is kept. */
import type { EngineItem, ThreadSnapshot } from '#core/engine/conversation.ts'
import { workspaceRelativePath } from '#renderer/foundation/page/workspaceRelativePath.ts'
import { buildReceipt } from '#renderer/foundation/thread/receipts.ts'
import { itemPath } from '#renderer/foundation/thread/tools.ts'
import { type ChangeCall, changeCallOf } from '#renderer/review/changes/calls.ts'

export interface ProvenanceCall extends Pick<ChangeCall, 'turn' | 'call' | 'isWrite'> {
  thread: string
  at: string
  /** What the person has asked for, and the message in which they did. */
  prompt: string | null
  message: string | null
  model: string | null
  /** What was done, in the words of the conversation. */
  label: string
  monospace: boolean
  /** The files that it says it writes; null when it may be any. */
  files: readonly string[] | null
}

function filesOf(item: EngineItem, { isWrite, reported }: ChangeCall, folder: string | null) {
  if (!isWrite) return null
  const own = itemPath(item)
  const all = reported?.length ? reported : own ? [own] : []
  return all.length > 0 ? all.flatMap((path) => workspaceRelativePath(path, folder) ?? []) : null
}

/** Each once, in their order. */
export function provenanceCalls({ thread, turns, items }: ThreadSnapshot): ProvenanceCall[] {
  const turnOf = new Map(turns.map((turn) => [turn.id, turn]))
  const asked = new Map<string, string>()
  for (const { id, turn_id, kind } of items) {
    if (kind === 'user_message' && !asked.has(turn_id)) asked.set(turn_id, id)
  }
  const calls = new Map<string, ProvenanceCall>()
  for (const item of items) {
    const turn = turnOf.get(item.turn_id)
    const change = changeCallOf({ item, turnId: item.turn_id })
    if (!turn || !change || calls.has(change.call)) continue
    const { label, monospace } = buildReceipt(item)
    calls.set(change.call, {
      ...{ thread: thread.id, turn: change.turn, call: change.call, isWrite: change.isWrite },
      at: item.started_at ?? '',
      prompt: turn.input_summary?.trim() || null,
      message: asked.get(turn.id) ?? null,
      model: turn.effective_model ?? thread.model ?? null,
      ...{ label, monospace },
      files: filesOf(item, change, thread.workspace ?? null),
    })
  }
  return [...calls.values()]
}
