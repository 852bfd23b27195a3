/** The folders in which branches of one repository are checked out, as git lists them, and where ours lie. */
import type { WorktreeEntry } from '#core/records/worktrees.ts'

/** Below the repository's first folder. Each worktree that this application makes is a folder right in there. */
export const managedPlace = '.ridavuz/worktrees'

/** Keeps them out of what git says of the first folder, which would count as changed for ever. */
export const managedPlaceIgnored = `/${managedPlace}/`

const withoutEnd = (path: string) => path.replace(/[\\/]+$/, '')

/** Reads what `git worktree list --porcelain` writes. A repository without files of its own is none of them. */
export function parseWorktreePorcelain(text: string): WorktreeEntry[] {
  const found = text.split(/(?:\r?\n){2,}/).flatMap((block) => {
    const lines = block.split(/\r?\n/)
    const after = (word: string) => lines.find((line) => line.startsWith(`${word} `))?.slice(word.length + 1) || null
    const has = (word: string) => lines.some((line) => line === word || line.startsWith(`${word} `))
    const path = after('worktree')
    if (!path || has('bare')) return []
    const [branch, head] = [after('branch')?.replace(/^refs\/heads\//, '') ?? null, after('HEAD')]
    const detached = has('detached') || (!branch && !!head)
    return [{ path, branch, head, detached, locked: has('locked'), prunable: has('prunable') }]
  })
  const place = `${withoutEnd(found[0]?.path ?? '')}/${managedPlace}`
  return found.map((one, at) => {
    const parent = withoutEnd(one.path).replace(/[\\/][^\\/]*$/, '')
    return { ...one, main: at === 0, managed: at > 0 && parent === place }
  })
}

/** What git is told that a branch follows, by its settings `branch.….remote` and `branch.….merge`. */
export interface Followed {
  remote: string
  merge: string
}

/**
 * Whether what lies on a branch is the person's own, or comes from whoever may write to their repository. What a stranger
 * proposes is neither: it would bring its own scripts along. `ref` is a whole name, like "refs/heads/main".
 */
export function isOwnBranch(ref: string, { remote, merge }: Followed): boolean {
  if (/^refs\/remotes\/origin\/(?!vl-pr-)/.test(ref)) return true
  if (!/^refs\/heads\/(?!pr-\d+-)/.test(ref)) return false
  // Other programs check out a proposal as a branch that follows it, or the address of the stranger's repository.
  return !merge.startsWith('refs/pull/') && !/[:/\\]/.test(remote)
}

/** What the folder of a branch is called. Empty when the name has no letter that a folder could have. */
export const worktreeFolderName = (branch: string) =>
  branch.replace(/[^A-Za-z0-9._-]/g, '-').replace(/^[-.]+|[-.]+$/g, '')
