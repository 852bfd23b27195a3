/** Against which branch all the work of a branch is compared. */
import type { GitStatus } from '#core/engine/git.ts'
import { fnvHashValues } from './signature.ts'

const usual = ['main', 'master', 'origin/main', 'origin/master']

export interface BaseFacts {
  /** What the person has picked in this repository. */
  selectedBase: string | null
  status: Pick<GitStatus, 'branch' | 'branches' | 'default_branch'>
  /** What the main checkout stands on, where this is another one. */
  mainWorktreeBranch: string | null
}

/** The likeliest come first; they count even where no branch of this computer is called so. */
const guesses = ({ status, mainWorktreeBranch }: BaseFacts) =>
  [typeof status.default_branch === 'string' ? status.default_branch : '', mainWorktreeBranch ?? '']
    .map((name) => name.trim())
    .filter(Boolean)

const known = ({ status }: BaseFacts) => usual.filter((name) => status.branches.includes(name))

/** Null on the base branch itself: there is nothing to compare it with. */
export function chooseReviewBase(facts: BaseFacts): string | null {
  const current = facts.status.branch?.trim()
  const selected = facts.selectedBase?.trim()
  if (selected && selected !== current) return selected
  const base = [...guesses(facts), ...known(facts)][0]
  return base === undefined || base === current ? null : base
}

export function reviewBaseCandidates(facts: BaseFacts): string[] {
  const others = [...facts.status.branches].sort((a, b) => a.localeCompare(b))
  const all = [facts.selectedBase?.trim() ?? '', ...guesses(facts), ...known(facts), ...others]
  return [...new Set(all)].filter((name) => name && name !== facts.status.branch?.trim())
}

/** The choice holds for all conversations of a repository. */
export const reviewBaseKey = (folder: string | null, remotes: readonly string[]) =>
  `review-base:${fnvHashValues([`${folder ?? ''}|${remotes.join()}`])}` as const
