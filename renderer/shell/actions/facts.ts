/** What several actions ask before they offer themselves. */
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { rowOfUnfollowed } from '#renderer/foundation/state/conversations/unfollowed.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import type { PersonRow, ReplyRow } from '#renderer/foundation/thread/types.ts'
import type { ActionTarget, Availability, CommandContext } from './types.ts'

// Of the selected conversations ------------------------------------------------------------------------------------------

function rowsOf({ app, api }: CommandContext, ids: readonly (string | null)[]): RosterRow[] {
  const older = (id: string | null) => {
    const summary = threadSummaries(api).get(id ?? '')
    return summary && !summary.archived ? rowOfUnfollowed(summary) : []
  }
  return ids.flatMap((id) => app.conversations.find((row) => row.id === id) ?? older(id))
}

/** Those that the list has, or has found. What lies in the archive is none of them. */
export const selectedRows = (context: CommandContext, target: ActionTarget): RosterRow[] =>
  target.kind === 'conversation' ? rowsOf(context, target.ids) : []

export function singleRow(context: CommandContext, target: ActionTarget): RosterRow | null {
  const rows = selectedRows(context, target)
  return rows.length === 1 ? rows[0]! : null
}

/** One conversation that the Engine holds and works in itself. */
export function isOwnThread(context: CommandContext, target: ActionTarget): boolean {
  const row = singleRow(context, target)
  return row !== null && !row.group && !row.agent
}

/** The person may rename it, put it away and delete it. The Vuzez's own is named like the Vuzez, and stays. */
export function isManageable(context: CommandContext, target: ActionTarget): boolean {
  const row = singleRow(context, target)
  if (!row || row.id === context.app.homeId) return false
  return !row.group || row.role === 'owner' || (!HOST_CAN.thisComputer && !row.role)
}

export const isBusy = ({ row }: RosterRow): boolean => row.state === 'running' || row.state === 'needs_you'

// Of the open one --------------------------------------------------------------------------------------------------------

export const isShared = ({ conversation }: CommandContext): boolean => Boolean(conversation?.state.conversationId)

/** An agent from outside does its work. */
export const isWithOutsideAgent = (context: CommandContext): boolean =>
  rowsOf(context, [context.app.activeId]).some(({ agent }) => agent)

export const hasActiveTurn = ({ conversation }: CommandContext): boolean => Boolean(conversation?.state.activeTurnId)

export const unlessWorking = (isWorking: boolean): Availability => (isWorking ? 'actions.still_working' : true)

export const lastFinishedReply = ({ conversation }: CommandContext): ReplyRow | undefined =>
  conversation?.view.transcript.findLast((row): row is ReplyRow => row.kind === 'reply' && !row.streaming)

export const isOwnMessage = ({ you, author }: PersonRow): boolean => you || !author

export const lastOwnMessage = ({ conversation }: CommandContext): PersonRow | undefined =>
  conversation?.view.transcript.findLast((row): row is PersonRow => row.kind === 'person' && isOwnMessage(row))

export function turnOfEntry({ conversation }: CommandContext, entryId: string | undefined): string | null {
  const entry = entryId === undefined ? undefined : conversation?.state.entries.get(entryId)
  return (entry && 'turnId' in entry && entry.turnId) || null
}

/** Some commands work a control, and are there while that is. */
export const isOnPage = (selector: string): boolean => document.querySelector(selector) !== null
