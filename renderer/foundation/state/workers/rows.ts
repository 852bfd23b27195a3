/** Conversations as workers, for boards that show who works where on what. */
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { pathBaseName } from '#renderer/foundation/state/list/folders.ts'
import { type ExecutorInfo, threadExecutor } from '#renderer/foundation/state/summaries/executor.ts'
import { type RowEnding, withSummaryRowState } from '#renderer/foundation/state/summaries/rowState.ts'
import type { SummaryIndex, ThreadSummary } from '#renderer/foundation/state/summaries/summaries.ts'
import type { VuzezMark, VuzezStateName } from '#renderer/foundation/thread/types.ts'
import { type BranchPull, pullRequestForBranch, type WorkerRepository } from './pullRequests.ts'

/**
 * workerRow fills it whole from the sources. Where a source is silent, the field falls back to
 * null, false, '' or 'unknown', so `dirty: false` may also mean that no summary is known.
 */
export interface WorkerRow {
  id: string
  title: string
  /** Null where it works in no folder of this computer. */
  workspace: string | null
  state: VuzezStateName
  mark: VuzezMark | null
  word: string
  needs: string | null
  needsYou: boolean
  /**
   * Empty when neither the summary nor the roster row has a time.
   */
  updatedAt: string
  repository: string | null
  repositoryRoot: string | null
  branch: string | null
  dirty: boolean
  pull: BranchPull
  /**
   * 'unknown' covers a row without a workspace and a folder that the ports map lacks. An empty
   * list in the map still gives 'listening', with no ports.
   */
  ports: { kind: 'listening'; ports: readonly number[] } | { kind: 'unknown' }
  environment: string | null
  computerId: string | null
  model: string | null
  agent: ExecutorInfo
  /** Others work here too, or it runs on a computer of the cloud. */
  shared: boolean
  /** The Engine lists it, so its place is known. */
  located: boolean
}

export interface WorkerSources {
  conversations: readonly RosterRow[]
  homeId: string | null
  index: SummaryIndex
  /** The folder that stands for none. */
  scratch?: string | null
  repositories?: readonly WorkerRepository[]
  /** What listens in each folder. */
  ports?: ReadonlyMap<string, readonly number[]>
  environmentOf?(row: RosterRow): string | null
  endingOf?(row: RosterRow): RowEnding | undefined
  needsAttention?(row: RosterRow, state: VuzezStateName): boolean
}

/**
 * Keeps the order of the conversations. Archiving is known only from the index, so a conversation
 * that the index lacks passes the filter and comes out with `located` false.
 */
export function buildWorkerRows(sources: WorkerSources): WorkerRow[] {
  const { conversations, homeId, index } = sources
  return conversations
    .filter(({ id }) => id !== homeId && !index.get(id)?.archived)
    .map((row) => workerRow(sources, row, index.get(row.id)))
}

function workerRow(sources: WorkerSources, row: RosterRow, summary: ThreadSummary | undefined): WorkerRow {
  const { scratch, repositories = [], ports, environmentOf, endingOf, needsAttention } = sources
  const shared = row.group || row.computerId !== null
  // A shared row drops the summary's folder and so gets no repository and no ports, though its
  // branch still comes from the summary.
  const folder = shared ? null : (summary?.workspace ?? null)
  const workspace = folder === scratch ? null : folder
  // Paths must match exactly. A folder below a root that is none of its worktrees finds no
  // repository and goes by its own base name. The first match wins.
  const repository = workspace
    ? repositories.find(({ root, worktrees }) => root === workspace || worktrees.some(({ path }) => path === workspace))
    : undefined
  // An 'outcome' failure settles the ending without asking endingOf. Null and undefined must stay
  // apart: a null ending can turn a ready row into a resting one.
  const ending = row.cloudFailure?.kind === 'outcome' ? 'blocked' : endingOf?.(row)
  const { state, mark, word } = withSummaryRowState(row.row, row.ended?.failed ?? null, summary, ending)
  const agent = row.group ? threadExecutor(null) : threadExecutor(summary)
  const branch = summary?.branch ?? null
  // Looked up by the exact folder. Below, [8080, 80, 8080] becomes [80, 8080]; without the numeric
  // comparison the sort would go by text and put 10000 before 9000.
  const listening = workspace ? ports?.get(workspace) : undefined
  return {
    id: row.id,
    title: row.title,
    workspace,
    state,
    mark,
    word,
    needs: withoutLead(row.needs, `${row.row.word} · `),
    needsYou: needsAttention?.(row, state) ?? (state === 'needs_you' || state === 'blocked'),
    updatedAt: summary?.updatedAt ?? row.updatedAt ?? '',
    repository: repository ? (repository.name ?? pathBaseName(repository.root)) : workspace && pathBaseName(workspace),
    repositoryRoot: repository?.root ?? null,
    branch,
    dirty: summary?.dirty ?? false,
    pull: pullRequestForBranch(repository, branch),
    ports: listening
      ? { kind: 'listening', ports: [...new Set(listening)].sort((a, b) => a - b) }
      : { kind: 'unknown' },
    environment: environmentOf?.(row) ?? null,
    computerId: row.computerId,
    model: ((agent.kind === 'acp' && agent.model) || summary?.model)?.trim() || null,
    agent,
    shared,
    located: summary !== undefined,
  }
}

/** The state stands beside the need already. */
const withoutLead = (text: string | null, lead: string) => (text?.startsWith(lead) ? text.slice(lead.length) : text)
