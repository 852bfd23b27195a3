/** The worktrees of a repository with the conversations that work in them. */
import type { EngineWorktree } from '#core/engine/git.ts'
import { externalAgentModelName } from '#renderer/foundation/engine/agentOptions.ts'
import { pathKey, samePath } from '#renderer/foundation/page/paths.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { type ExecutorInfo, threadExecutor } from '#renderer/foundation/state/summaries/executor.ts'
import { rowStateFromSummary } from '#renderer/foundation/state/summaries/rowState.ts'
import type { SummaryIndex, ThreadSummary } from '#renderer/foundation/state/summaries/summaries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/**
 * Path, branch and main come from git's worktree entry, while dirty, sessionId and agent come from
 * the one conversation that worktreeRows picks for the folder.
 */
export interface WorktreeRow {
  path: string
  /** Also while git rebases it. Or the commit, where there is none. */
  branch: string
  detached: boolean
  rebasing: boolean
  main: boolean
  /** The one that is looked at. */
  current: boolean
  /**
   * Read from the summary of the picked conversation, so a worktree without one shows false
   * whatever its files are like.
   */
  dirty: boolean
  sessionId: string | null
  agent: ExecutorInfo
}

export interface Sessions {
  conversations: readonly RosterRow[]
  summaries: SummaryIndex
  homeId: string | null
  activeId: string | null
}

/**
 * With `||` an empty head falls through as well as a missing one: '0123456789ab' gives '0123456',
 * while '' and null both give 'HEAD'.
 */
export const headLabel = (head: string | null | undefined): string => head?.slice(0, 7) || 'HEAD'

const isUsable = ({ prunable }: EngineWorktree) => !prunable

/** It works in that folder, and can be opened from here. */
function isWorkingIn({ conversations, summaries, homeId }: Sessions, id: string, path: string): boolean {
  // A conversation without a summary has no workspace here, so it matches no folder. This cheap
  // test comes first because worktreeRows asks it for each pair of worktree and conversation.
  const { workspace, archived } = summaries.get(id) ?? {}
  if (!workspace || archived || !samePath(workspace, path)) return false
  // There can be many: only a few are sought in the list.
  return id !== homeId && conversations.some((row) => row.id === id && !row.group)
}

export function worktreeRows(
  worktrees: readonly EngineWorktree[],
  folder: string | null,
  sessions: Sessions,
): WorktreeRow[] {
  const { conversations, activeId } = sessions
  // Several can work in one folder. Then the open one stands for it.
  const ids = [...(activeId ? [activeId] : []), ...conversations.map(({ id }) => id)]
  return worktrees.filter(isUsable).map(({ path, branch, rebasing, head, main }) => {
    // The open conversation is only asked first, not exempted: if it is archived, the home one, a
    // group or not in the list, the next in list order is taken. Its id can occur twice in `ids`,
    // which does no harm because find stops at the first hit.
    const sessionId = ids.find((id) => isWorkingIn(sessions, id, path)) ?? null
    const summary = sessionId ? sessions.summaries.get(sessionId) : undefined
    // A null branch makes the row detached even when a name can be shown. With branch null and
    // rebasing 'topic' the row reads 'topic', detached and rebasing; with no rebase it reads the
    // first seven characters of head.
    return {
      ...{ path, main, detached: branch === null, rebasing: !!rebasing },
      branch: branch ?? (rebasing || headLabel(head)),
      current: folder !== null && samePath(path, folder),
      dirty: summary?.dirty ?? false,
      sessionId,
      agent: threadExecutor(summary),
    }
  })
}

// Going from one to the next ---------------------------------------------------------------------------------------------

type SessionState = 'needs_you' | 'running' | 'failed' | 'ready' | 'idle'

export interface WorktreeSessionTarget {
  path: string
  branch: string
  main: boolean
  sessionId: string
  /** It is open. */
  active: boolean
  agent: ExecutorInfo
  /** Its agent; without one, its branch. */
  label: string
  detail: string | null
  modelLabel: string | null
  state: SessionState
  stateWord: string
}

const words = {
  needs_you: 'state.needs_you',
  running: 'state.running',
  failed: 'state.blocked',
  ready: 'state.ready',
  idle: 'state.idle',
} as const

/**
 * Row states that aren't named here, such as 'resting', have no entry and become idle in
 * worktreeSessionState. Partial makes the compiler insist on that fallback.
 */
const states: Partial<Record<string, SessionState>> = {
  needs_you: 'needs_you',
  running: 'running',
  stopping: 'running',
  blocked: 'failed',
  ready: 'ready',
}

/**
 * A conversation that isn't in the list counts as resting with no failed end, and its summary is
 * still consulted.
 */
export function worktreeSessionState(row: RosterRow | undefined, summary: ThreadSummary | undefined) {
  const shown = rowStateFromSummary(row?.row.state ?? 'resting', row?.ended?.failed ?? null, summary)
  const state = states[shown] ?? 'idle'
  return { state, stateWord: translate(words[state]) }
}

/**
 * Keeps the last two parts of the name: 'refs/heads/team/ui/menu' becomes 'ui/menu', and 'main' or
 * a short commit stays as it is. For display only, since different branches can come out alike.
 */
const shortBranch = (branch: string) =>
  branch
    .replace(/^refs\/heads\//, '')
    .trim()
    .split('/')
    .slice(-2)
    .join('/')

/**
 * Null for other kinds of executor, which lets targetOf fall back to the branch.
 */
export const agentName = (agent: ExecutorInfo): string | null => {
  if (agent.kind === 'acp') return agent.name
  return agent.kind === 'native' ? translate('sessions.agent_native') : null
}

/** Empty where there is nothing to go to, and where the open conversation works in another repository. */
export function worktreeSessionTargets(
  worktrees: readonly EngineWorktree[],
  folder: string | null,
  sessions: Sessions,
): WorktreeSessionTarget[] {
  const { summaries, activeId } = sessions
  // Both sides of the comparison below must go through pathKey, or two spellings of one folder
  // would count as different places.
  const places = new Set(worktrees.filter((tree) => isUsable(tree) && tree.branch).map(({ path }) => pathKey(path)))
  const activeFolder = activeId && summaries.get(activeId)?.workspace
  // With no open conversation, or one whose folder isn't known, this check is passed over and the
  // targets are still listed.
  if (activeFolder && !places.has(pathKey(activeFolder))) return []

  const targets = worktreeRows(worktrees, folder, sessions).flatMap((row) =>
    row.sessionId ? [targetOf(row, row.sessionId, sessions)] : [],
  )
  // Moving between targets needs two of them, and one outside the main folder. Conversations in
  // main and in one other worktree give both; a conversation in just one of them gives an empty
  // list.
  const isWorthIt = targets.length >= 2 && targets.some(({ main }) => !main)
  return isWorthIt ? targets : []
}

/**
 * The id is handed over beside the row because row.sessionId may be null; the caller has already
 * ruled that out.
 */
function targetOf(
  row: WorktreeRow,
  sessionId: string,
  { conversations, summaries, activeId }: Sessions,
): WorktreeSessionTarget {
  const summary = summaries.get(sessionId)
  const { agent } = row
  const branch = shortBranch(row.branch)
  const label = agentName(agent) ?? branch
  const outside = agent.kind === 'acp' ? externalAgentModelName(agent.id, agent.model) : null
  // While a conversation is open, only its own target is active; with none open, the folder that
  // is looked at decides. Detail is null where the label already is the branch, so that the name
  // isn't shown twice.
  return {
    ...{ path: row.path, branch: row.branch, main: row.main, sessionId, agent, label },
    active: activeId ? sessionId === activeId : row.current,
    detail: branch === label ? null : branch,
    modelLabel: outside ?? summary?.model?.trim() ?? null,
    ...worktreeSessionState(
      conversations.find(({ id }) => id === sessionId),
      summary,
    ),
  }
}
