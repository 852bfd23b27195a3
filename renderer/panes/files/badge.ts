/** What git, or else the change itself, says of a file, in one letter. */
import type { GitFileStatus } from '#core/engine/git.ts'
import type { ChangedFileEntry } from '#renderer/foundation/state/workspace/types.ts'
import type { ChangeLetter } from '#renderer/review/pieces/ChangeKindBadge.tsx'

export interface FileBadge {
  code: ChangeLetter
  tone: 'untracked' | 'added' | 'deleted' | 'modified' | 'conflicted'
}

const badges = {
  untracked: { code: 'U', tone: 'untracked' },
  added: { code: 'A', tone: 'added' },
  deleted: { code: 'D', tone: 'deleted' },
  renamed: { code: 'R', tone: 'modified' },
  modified: { code: 'M', tone: 'modified' },
  conflicted: { code: 'C', tone: 'conflicted' },
} as const satisfies Record<string, FileBadge>

/**
 * Git's word goes before the change, which counts only when git has no entry. With neither there
 * is no badge.
 */
export function gitStatusBadge(git: GitFileStatus | undefined, change: ChangedFileEntry | undefined): FileBadge | null {
  if (git) return badges[kindOf(git)]
  if (!change) return null
  // A first hunk beginning '@@ -0,0 +1,3 @@' had no lines before it: with nothing removed that
  // gives U. '@@ -1,2 +1,3 @@' or no patch gives M.
  const isNew = change.removed === 0 && change.patch?.startsWith('@@ -0,0 ')
  return badges[isNew ? 'untracked' : 'modified']
}

/**
 * The order decides when several signs hold: index 'A' with worktree 'D' is added, because that is
 * asked before deleted.
 */
function kindOf({ status, index, worktree }: GitFileStatus): keyof typeof badges {
  if (status === 'conflicted') return status
  if (status === 'untracked' || index === '?' || worktree === '?') return 'untracked'
  if (status === 'added' || index === 'A') return 'added'
  if (status === 'deleted' || index === 'D' || worktree === 'D') return 'deleted'
  return status === 'renamed' || index === 'R' ? 'renamed' : 'modified'
}
