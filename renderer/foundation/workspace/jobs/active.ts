/** Which jobs stand in the way of another one in the same checkout. */
import type { JobOperation } from '#core/engine/jobs.ts'
import { pathWithin, samePath } from '#renderer/foundation/page/paths.ts'

/** It still has hold of its folder: also one that has just put the folder away. */
export const isJobOperationActive = ({ status, purpose, job_status, exit_code }: JobOperation): boolean =>
  status === 'running' ||
  status === 'unknown' ||
  (status === 'completed' && purpose === 'archive' && job_status === 'Completed' && exit_code === 0)

/** The copy of a repository that a path lies in; null in the repository itself. */
const copyOf = (path: string) => /^.*?[\\/]\.ridavuz[\\/]worktrees[\\/][^\\/]+/s.exec(path)?.[0] ?? null

/** A repository contains its copies, but what runs in it doesn't disturb them. */
export function isSameCheckout(one: string, other: string): boolean {
  const [first, second] = [copyOf(one), copyOf(other)]
  return first && second ? samePath(first, second) : !first && !second && pathWithin(one, other, true)
}

/**
 * Whether a job keeps another one from beginning in the conversation's folder. Commands that only look something up don't:
 * those that change something have a mark on the folder.
 */
export function isInTheWay(operation: JobOperation, place: { threadId: string; workspace: string }): boolean {
  if (operation.purpose === 'command' || !isJobOperationActive(operation)) return false
  // Its folder is gone, and the one of today only has the same name.
  if (operation.status === 'completed' && operation.thread_id !== place.threadId) return false
  return isSameCheckout(operation.cwd, place.workspace) || isSameCheckout(operation.workspace, place.workspace)
}
