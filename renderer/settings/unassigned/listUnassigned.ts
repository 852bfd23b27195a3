/*
 * Merges the app's conversations with the thread summaries by id and keeps those that no project
 * claims. The home conversation, those with a group and archived ones are dropped as well. What
 * remains gets a title, a folder label and a time, and is sorted by that time.
 */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import { projectFinder } from '#renderer/foundation/projects/finder.ts'
import type { LocalProject } from '#renderer/foundation/projects/records.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { folderLabel } from '#renderer/foundation/state/list/folders.ts'
import { timeOf } from '#renderer/foundation/state/list/order.ts'
import type { SummaryIndex } from '#renderer/foundation/state/summaries/summaries.ts'

export interface UnassignedSession {
  id: string
  title: string
  /** Empty for one without a folder. */
  folder: string
  /** 0 where nobody knows. */
  at: number
}

interface Known {
  conversations: readonly Pick<RosterRow, 'id' | 'title' | 'group' | 'ended' | 'folder'>[]
  summaries: SummaryIndex
  projects: readonly LocalProject[]
  homeId: string | null
  scratchFolder: string | null
}

/** What belongs to no project, the newest first. Shared conversations have their places elsewhere. */
export function listUnassignedSessions({
  conversations,
  summaries,
  projects,
  homeId,
  scratchFolder,
}: Known): UnassignedSession[] {
  const projectOf = projectFinder(projects, scratchFolder)
  const rows = new Map(conversations.map((row) => [row.id, row]))
  // The union of both sources: an id that only one of them knows still counts, and one that both
  // know appears once.
  const ids = new Set([...rows.keys(), ...summaries.keys()])
  return [...ids]
    .flatMap((id) => {
      // One of the two may be undefined, so each field has a fallback. The summary's folder goes
      // before the row's, but the row's title before the summary's. The time is the summary's,
      // else that of the row's end, else 0, which sorts to the bottom.
      const [row, summary] = [rows.get(id), summaries.get(id)]
      const folder = summary?.workspace ?? row?.folder ?? null
      if (id === homeId || row?.group || summary?.archived || projectOf(folder)) return []
      return {
        id,
        title: row?.title || conversationTitle(null, summary),
        folder: folder === scratchFolder ? '' : folderLabel(worktreeRepoRoot(folder), scratchFolder),
        at: timeOf(summary?.updatedAt ?? null) || row?.ended?.at || 0,
      }
    })
    .sort((a, b) => b.at - a.at)
}
