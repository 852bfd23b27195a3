/** What can be done with a changed file, by what git says of it. */
import type { GitFileStatus, GitStatus } from '#core/engine/git.ts'
import { isTrackedWorktreeChange } from '#renderer/foundation/workspace/git.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

type Letters = Pick<GitFileStatus, 'status' | 'index' | 'worktree' | 'staged'>

const isConflicted = ({ status, index, worktree }: Letters) =>
  status === 'conflicted' || index === 'U' || worktree === 'U'

/** Some of its changes are staged, and some aren't. */
export const isPartlyStaged = (row: GitFileStatus): boolean => row.staged && isTrackedWorktreeChange(row)

/** Staging a file in conflict says that it is solved. Where one side has deleted it, that can't be told so. */
export function canStageFile(row: GitFileStatus): boolean {
  if (!isConflicted(row)) return !row.staged || isPartlyStaged(row)
  return !row.staged && row.index !== 'D' && row.worktree !== 'D'
}

/** Git commits nothing before each of them is solved. */
export const hasConflicts = ({ files }: GitStatus): boolean => files.some(isConflicted)

/** Its commit may have nothing of its own to say, when everything was solved in favour of what was here. */
export const isMergeSolved = (status: GitStatus): boolean => status.merging === true && !hasConflicts(status)

export function gitStateWord(row: GitFileStatus): TextKey | null {
  if (isConflicted(row)) return 'review.git.state.conflicted'
  if (row.status === 'untracked') return 'review.git.state.untracked'
  return isPartlyStaged(row) ? 'review.git.state.partly' : null
}

export interface GitFileGroups {
  /** What the review shows. */
  files: readonly GitFileStatus[]
  staged: readonly GitFileStatus[]
  /** What can be staged together: each file in conflict is solved by itself. */
  changed: readonly GitFileStatus[]
  others: readonly GitFileStatus[]
  otherStaged: readonly GitFileStatus[]
}

/** `paths`: those that the review shows; null for all. */
export function groupGitFiles(rows: readonly GitFileStatus[], paths: readonly string[] | null): GitFileGroups {
  const shown = paths && new Set(paths)
  const files = rows.filter(({ path }) => !shown || shown.has(path))
  const others = shown ? rows.filter(({ path }) => !shown.has(path)) : []
  const isStaged = ({ staged }: GitFileStatus) => staged
  return {
    ...{
      files,
      staged: files.filter(isStaged),
      changed: files.filter((row) => canStageFile(row) && !isConflicted(row)),
    },
    ...{ others, otherStaged: others.filter(isStaged) },
  }
}
