/** A conversation as the list sees it: what its row, the Engine's summary and the Vuzez know of it, made into one. */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import { externalAgentModelName } from '#renderer/foundation/engine/agentOptions.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { rowOfUnfollowed } from '#renderer/foundation/state/conversations/unfollowed.ts'
import { folderLabel, worktreeBranchLabel } from '#renderer/foundation/state/list/folders.ts'
import { timeOf } from '#renderer/foundation/state/list/order.ts'
import { CLOUD_ENVIRONMENT, listingEnvironment, type RowWords } from '#renderer/foundation/state/list/view.ts'
import { type ExecutorInfo, threadExecutor } from '#renderer/foundation/state/summaries/executor.ts'
import {
  isTurnLive,
  type RowEnding,
  rowStateOf,
  withSummaryRowState,
} from '#renderer/foundation/state/summaries/rowState.ts'
import type { ThreadSummary } from '#renderer/foundation/state/summaries/summaries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { RowState, VuzezStateName } from '#renderer/foundation/thread/types.ts'
import type { RowMarks } from '#renderer/sidebar/actions/marks.ts'

export interface Session {
  id: string
  /** Missing for one that only the archive has. */
  conversation: RosterRow | undefined
  summary: ThreadSummary | undefined
  title: string
  /** Not shared with other people. */
  local: boolean
  archived: boolean
  /** None in the archive. */
  state: RowState | undefined
  failed: boolean
  busy: boolean
  updatedAt: string | null
  lastPromptAt: string | null
  origin: string | null
  automation: boolean
  environment: string
  /** Where it works; for a worktree, the repository that it is a copy of. */
  folder: string | null
  branch: string | null
  seat: ExecutorInfo
  /** Where a shared one works, in words. */
  sharedPlace: string | null
}

export interface Surroundings {
  marks: Pick<RowMarks, 'renamed' | 'archived' | 'platformArchived'>
  /** The conversations that the Vuzez watches, and those of their endings that nobody has seen. */
  jobIds: ReadonlySet<string>
  endings: ReadonlyMap<string, RowEnding>
  /** Those that an automation writes into. */
  destinations: ReadonlySet<string>
  cloudIds: ReadonlySet<string>
  computerLabels: ReadonlyMap<string, string>
  windowFolder: string | null
  /** The host has given up on it. */
  isEngineGone: boolean
}

export const isUnderWay = (state: VuzezStateName | undefined): boolean =>
  state === 'running' || state === 'needs_you' || state === 'stopping'

export function endingOf(
  { id, ended, row }: RosterRow,
  summary: ThreadSummary | undefined,
  { jobIds, endings }: Pick<Surroundings, 'jobIds' | 'endings'>,
): RowEnding | undefined {
  // Where this page has seen nothing end, the Engine knows whether the person has read how it did.
  const isUnseen = summary !== undefined && !ended && row.state === 'resting'
  if (jobIds.has(id))
    return endings.get(id) ?? (isUnseen && summary.unread && summary.status === 'failed' ? 'blocked' : null)
  return isUnseen && !summary.unread ? null : undefined
}

function laterOf(text: string | null, time: number | null | undefined): string | null {
  const later = Math.max(timeOf(text), time ?? 0)
  return later > 0 ? new Date(later).toISOString() : text
}

export function describeSession(
  id: string,
  followed: RosterRow | undefined,
  summary: ThreadSummary | undefined,
  around: Surroundings,
): Session {
  const { marks } = around
  const archived = marks.archived.get(id) ?? summary?.archived ?? false
  const conversation = followed ?? (summary && !archived ? rowOfUnfollowed(summary) : undefined)
  const local = !conversation?.group && !marks.platformArchived.has(id)
  const listed = archived ? undefined : conversation
  const ending = listed && (listed.cloudFailure ? 'blocked' : endingOf(listed, summary, around))
  const endedFailed = listed?.ended?.failed ?? null
  const state = listed && withSummaryRowState(listed.row, endedFailed, summary, ending)
  // Without an Engine nothing reconnects, and it is for the conversation to say why.
  const isLeftAlone = local && around.isEngineGone && state?.state === 'reconnecting'
  const sharedPlace = [conversation?.project, around.computerLabels.get(conversation?.computerId ?? '')]
  return {
    id,
    conversation,
    summary,
    title: marks.renamed.get(id)?.title || conversation?.title || conversationTitle(null, summary),
    local,
    archived,
    state: isLeftAlone ? rowStateOf('resting') : state,
    failed: ending === undefined ? (endedFailed ?? summary?.status === 'failed') : ending === 'blocked',
    busy: isUnderWay(conversation?.row.state) || isTurnLive(summary?.status),
    // Shared ones have no summary, and the others are listed before theirs is there.
    updatedAt: laterOf(summary?.updatedAt ?? conversation?.updatedAt ?? null, listed?.ended?.at),
    lastPromptAt: summary?.lastPromptAt ?? null,
    origin: summary?.origin ?? null,
    automation: summary?.origin === 'automation' || around.destinations.has(id),
    environment: local ? listingEnvironment(summary?.environment, around.cloudIds) : CLOUD_ENVIRONMENT,
    // The Engine's list ends somewhere, and a conversation that is followed knows its folder too.
    folder: worktreeRepoRoot(summary?.workspace ?? followed?.folder ?? (archived ? null : around.windowFolder)),
    branch: local && summary ? worktreeBranchLabel(summary) : null,
    seat: threadExecutor(summary),
    sharedPlace: sharedPlace.filter(Boolean).join(' · ') || null,
  }
}

/** What the filter looks through. */
export function wordsOfSession(session: Session, scratchFolder: string | null): RowWords {
  const { title, branch, local, folder, sharedPlace, seat, summary } = session
  const ownFolder = folder === scratchFolder ? null : folderLabel(folder, scratchFolder)
  const words = { title, branch, folder: local ? ownFolder : sharedPlace }
  if (seat.kind === 'acp') {
    const model = [seat.model, externalAgentModelName(seat.id, seat.model)].filter(Boolean).join(' ')
    return { ...words, agent: `${seat.name} ${seat.id}`, model }
  }
  return { ...words, agent: seat.kind === 'native' ? translate('sessions.agent_native') : null, model: summary?.model }
}
