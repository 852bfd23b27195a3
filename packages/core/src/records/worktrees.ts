/** Worktrees and branches of a repository, as the host's own git sees them. */
import { z } from '#core/schema.ts'
import { AbsolutePath, count, text } from './fields.ts'

/** Null means the window's own folder. */
export const Repository = AbsolutePath.nullable()

export const BranchName = text(1, 255)
const Remote = z.string().regex(/^[A-Za-z0-9_.-]{1,128}$/)

export interface WorktreeEntry {
  path: string
  /** Without "refs/heads/"; null when no branch is checked out. */
  branch: string | null
  head: string | null
  /** Only the host says so, not the Engine. */
  detached?: boolean
  main: boolean
  /** Made by this application, below `.ridavuz/worktrees` of the repository. */
  managed: boolean
  locked: boolean
  prunable: boolean
}

const managedWorktree = /^(.*)[\\/]\.ridavuz[\\/]worktrees[\\/][^\\/]+[\\/]?$/s

/** Agents work in copies of a repository that lie inside it; this is the repository of such a copy. */
export function worktreeRepoRoot(path: string | null | undefined): string | null {
  if (!path) return null
  return managedWorktree.exec(path)?.[1] || path
}

export interface WorktreeInventory {
  /** The folder of the main worktree. */
  repository: string
  worktrees: WorktreeEntry[]
  /** Branches. */
  local: string[]
  remote: { remote: string; name: string }[]
}

export type WorktreePreview =
  | {
      kind: 'ready'
      path: string
      branch: string | null
      head: string | null
      detached: boolean
      managed: boolean
      counts: { staged: number; unstaged: number; untracked: number }
      dirtyFiles: number
      /** Commits, compared with `baseBranch`. */
      ahead: number
      behind: number
      baseBranch: string | null
    }
  /** `registered` is false when git doesn't know of it either. */
  | { kind: 'missing'; path: string; registered?: false }
  | { kind: 'unavailable' }

export type FetchOutcome = { ok: true; inventory: WorktreeInventory } | { ok: false; message: string }
export type PruneOutcome = { ok: true; pruned: number } | { ok: false; message: string }

/** The branch to make a worktree for. */
export const AttachSource = z.discriminatedUnion('kind', [
  /** With a remote, the newest commits of its branch are brought first, as far as they only add. */
  z.strictObject({ kind: z.literal('local'), name: BranchName, remote: Remote.optional() }),
  z.strictObject({ kind: z.literal('remote'), remote: Remote, name: BranchName, fetch: z.boolean() }),
  z.strictObject({ kind: z.literal('pull'), number: count(1, 9_999_999), remote: Remote, branch: BranchName }),
])
export type AttachSource = z.infer<typeof AttachSource>

export type AttachOutcome =
  /** `own`: its files are as trustworthy as the repository's. A stranger's are not. */
  | { kind: 'attached'; path: string; branch: string; own: boolean }
  /** A worktree has the branch already. */
  | { kind: 'checked_out'; path: string }
  | {
      kind: 'refused'
      code: 'not_repo' | 'invalid' | 'no_branch' | 'local_exists' | 'exists' | 'failed'
      message: string
    }

export const BringBackMode = z.enum(['auto', 'ff', 'merge', 'squash', 'rebase'])
export type BringBackMode = z.infer<typeof BringBackMode>

/** How a worktree's branch came into the branch that the main worktree shows. */
export type BringBackOutcome =
  | { kind: 'ok'; mode: Exclude<BringBackMode, 'auto'>; parentBranch: string }
  /** Lines of git's status. */
  | { kind: 'dirty_worktree' | 'dirty_parent'; files: string[] }
  | { kind: 'merge_in_progress' | 'detached_parent' | 'same_branch' }
  | { kind: 'not_fast_forward' | 'conflict' | 'permission_denied' | 'failed'; detail: string }
