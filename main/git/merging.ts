/** What all ways of bringing a branch back have in common. */
import { existsSync } from 'node:fs'
import type { BringBackOutcome } from '#core/records/worktrees.ts'
import type { ToolRun } from '#main/run/tool.ts'
import type { Checkout } from './askGit.ts'
import { detailOf } from './messages.ts'

/** What the ways of merging work with. */
export interface Bringing {
  branch: string
  /** The branch's name as merges take it: a tag of the same name would come first. */
  source: string
  /** What the first folder shows. */
  parentBranch: string
  parent: Checkout
  /** Git's own folder, which all worktrees share. */
  common: string
}

export const longMs = 120_000

export const fastForward = ({ parent, source }: Bringing) => parent.git(['merge', '--ff-only', '--', source], longMs)

/** What a failed merge or rebase is told as. */
export function verdictOf(run: ToolRun, conflicted: boolean): BringBackOutcome {
  const detail = detailOf(run)
  if (isPermissionDenied(detail)) return { kind: 'permission_denied', detail }
  return { kind: conflicted || /^CONFLICT\b/m.test(detail) ? 'conflict' : 'failed', detail }
}

/** A run that can't have met a conflict. */
export const troubleOf = (run: ToolRun): BringBackOutcome =>
  isPermissionDenied(detailOf(run)) ? denied(run) : { kind: 'failed', detail: detailOf(run) }

export const denied = (run: ToolRun): BringBackOutcome => ({ kind: 'permission_denied', detail: detailOf(run) })

export const isPermissionDenied = (said: string) =>
  /operation not permitted|permission denied|read-only file system|unable to (unlink|create|write)|eperm|eacces/i.test(
    said,
  )

export async function isConflicted({ git }: Checkout): Promise<boolean> {
  const found = await git(['ls-files', '--unmerged'])
  return found.ok && found.stdout !== ''
}

/** Git keeps REBASE_HEAD after a rebase has ended; only these folders go with it. */
export async function isRebasing({ git }: Checkout): Promise<boolean> {
  const places = ['rebase-merge', 'rebase-apply'].flatMap((name) => ['--git-path', name])
  const { stdout } = await git(['rev-parse', '--path-format=absolute', ...places])
  return stdout.split('\n').some((path) => path !== '' && existsSync(path))
}
