/** Commands that stand in the way of another one in a folder. */
import type { JobOperation } from '#core/engine/jobs.ts'
import { look } from '#renderer/foundation/failure/ask.ts'
import { type EngineJob, jobsOf } from '#renderer/foundation/state/polled/resources.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isSameCheckout } from '#renderer/foundation/workspace/jobs/active.ts'
import { listJobOperations } from '#renderer/foundation/workspace/jobs/operations.ts'
import { jobsUnderFolder } from '#renderer/shell/stores/threadResources.ts'
import { type IntegrateOutcome, problem, type Site } from './site.ts'

/** What still runs, or may. Commands of pages that only look something up don't count: those that change a folder mark it. */
export function lastingJobs(jobs: readonly EngineJob[], operations: readonly JobOperation[]): EngineJob[] {
  const short = new Set(operations.filter(({ purpose }) => purpose === 'command').map(({ job_id }) => job_id))
  // One that has just begun may be missing among the operations that were read before.
  const isShort = ({ id, owner, background }: EngineJob) => short.has(id) || (owner === 'client' && !background)
  return jobs.filter((job) => (job.status === 'Running' || job.stale) && !isShort(job))
}

/** A repository contains its copies, but what runs in them doesn't disturb it. */
export const jobsOfCheckout = (jobs: readonly EngineJob[], folder: string) =>
  jobs.filter(({ cwd }) => cwd !== null && isSameCheckout(cwd, folder))

/** Asked right before something is begun. `around`: also what runs in folders that hold this one. */
export async function jobsProblem({ api, storeId, tree }: Site, around: boolean): Promise<IntegrateOutcome | null> {
  const [read, listed] = await Promise.all([
    look(api, 'GET /v1/jobs'),
    listJobOperations(api, storeId ? { storeId } : {}),
  ])
  const jobs = read && jobsUnderFolder(jobsOf(read), tree.path, around)
  if (!jobs || !listed.ok) return problem(translate('work.jobs_unavailable'))
  const lasting = lastingJobs(jobs, listed.value)
  const meant = around ? lasting : jobsOfCheckout(lasting, tree.path)
  return meant.length > 0 ? problem(translate('work.jobs_busy')) : null
}
