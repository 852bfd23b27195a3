/** What of a repository can be opened: branches, worktrees, pull requests; and where it would open. */
import type { PullRequestLookup } from '#core/records/pullRequests.ts'
import type { AttachOutcome, AttachSource, WorktreeEntry, WorktreeInventory } from '#core/records/worktrees.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

export type Tab = 'branch' | 'worktree' | 'pull'

export interface BranchRow {
  source: Extract<AttachSource, { kind: 'local' | 'remote' }>
  name: string
  /** Where it is checked out. */
  open: string | null
  /** That folder is gone. */
  prunable: boolean
}

/** A branch that is on this computer isn't listed once more for its remote. */
export function branchRows({ worktrees, local, remote }: WorktreeInventory): BranchRow[] {
  const row = (source: BranchRow['source'], name: string): BranchRow => {
    const tree = worktrees.find(({ branch }) => branch === source.name)
    return { source, name, open: tree?.path ?? null, prunable: tree?.prunable ?? false }
  }
  const isLocal = new Set(local)
  return [
    ...local.map((name) => row({ kind: 'local', name }, name)),
    ...remote
      .filter(({ name }) => !isLocal.has(name))
      .map(({ remote, name }) => row({ kind: 'remote', remote, name, fetch: true }, `${remote}/${name}`)),
  ]
}

const holds = (filter: string, ...texts: (string | null)[]) => {
  const wanted = filter.trim().toLowerCase()
  return texts.some((text) => text?.toLowerCase().includes(wanted))
}

export const filterBranches = (rows: readonly BranchRow[], filter: string) =>
  rows.filter(({ name, open }) => holds(filter, name, open))

export const filterWorktrees = (trees: readonly WorktreeEntry[], filter: string) =>
  trees.filter(({ branch, head, path }) => holds(filter, branch, head, path))

/** What the person has picked; each tab keeps its own. */
export interface Picks {
  tab: Tab
  row: BranchRow | null
  worktree: WorktreeEntry | null
  lookup: PullRequestLookup | null
}

/** What pressing Open does. */
export type Opening =
  | { kind: 'folder'; path: string }
  | { kind: 'attach'; source: AttachSource }
  /** It is known only then that nobody has the branch. */
  | { kind: 'no_branch' }

export function openingOf({ tab, row, worktree, lookup }: Picks): Opening | null {
  if (tab === 'worktree') return worktree && !worktree.prunable ? { kind: 'folder', path: worktree.path } : null
  if (tab === 'branch') {
    if (!row || row.prunable) return null
    return row.open ? { kind: 'folder', path: row.open } : { kind: 'attach', source: row.source }
  }
  if (lookup?.kind !== 'found') return null
  const { worktree: path, crossRepository, local, remote, number, branch } = lookup
  if (path) return { kind: 'folder', path }
  if (crossRepository) {
    if (remote) return { kind: 'attach', source: { kind: 'pull', number, remote, branch } }
    return local ? { kind: 'no_branch' } : null
  }
  // Others may have gone on with it.
  if (local) return { kind: 'attach', source: { kind: 'local', name: branch, ...(remote && { remote }) } }
  return remote ? { kind: 'attach', source: { kind: 'remote', remote, name: branch, fetch: true } } : null
}

type Refusal = Extract<AttachOutcome, { kind: 'refused' }>['code']

export const OPEN_REFUSAL_KEYS: Record<Refusal, TextKey> = {
  not_repo: 'workspace.open.refused_not_repo',
  invalid: 'workspace.open.refused_invalid',
  no_branch: 'workspace.open.refused_no_branch',
  exists: 'workspace.open.refused_exists',
  local_exists: 'workspace.open.refused_local_exists',
  failed: 'workspace.open.refused_failed',
}
