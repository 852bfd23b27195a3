/** Puts a branch's commits on top of the parent branch, and then moves that forward. */
import type { BringBackOutcome } from '#core/records/worktrees.ts'
import type { Checkout } from './askGit.ts'
import { type Bringing, fastForward, isConflicted, isRebasing, longMs, troubleOf, verdictOf } from './merging.ts'
import { detailOf } from './messages.ts'

/** `worktree` is where the branch is checked out, if it is. */
export async function rebaseBack(bringing: Bringing, worktree: Checkout | null): Promise<BringBackOutcome> {
  const { branch, parentBranch, parent } = bringing
  const onto = `refs/heads/${parentBranch}`
  const place = worktree ?? parent
  // Git shows the branch in the first folder for this. It must be named shortly, or the folder ends up on no branch.
  const rebased = await place.git(['rebase', '--', onto, ...(worktree ? [] : [branch])], longMs)
  let conflicted = false
  if (!rebased.ok) {
    const stopped = await isRebasing(place)
    conflicted = stopped || (await isConflicted(place))
    if (stopped) await place.git(['rebase', '--abort'])
  }
  if (!worktree) {
    const back = await parent.git(['switch', '--quiet', parentBranch])
    if (!back.ok) return { kind: 'failed', detail: detailOf(back, rebased) }
  }
  if (!rebased.ok) return verdictOf(rebased, conflicted)
  const forward = await fastForward(bringing)
  return forward.ok ? { kind: 'ok', mode: 'rebase', parentBranch } : troubleOf(forward)
}
