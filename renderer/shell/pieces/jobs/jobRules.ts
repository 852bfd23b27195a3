/** What a background command's row says, and how it is stopped. */
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { type EngineJob, jobsOf } from '#renderer/foundation/state/polled/resources.ts'
import { formatDuration, formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** In the words of a `StatusLine`. */
export function jobStatusTrail({ status, stale, exitCode, elapsedMs }: EngineJob): { state: string; word: string } {
  const took = formatDuration(elapsedMs)
  // Goes before the status: a stale job marked "Running" must read as unknown, not as running for
  // some time.
  if (stale) return { state: 'blocked', word: translate('work.job_unknown') }
  switch (status) {
    case 'Running':
      return { state: 'running', word: translate('common.pair', { a: translate('state.running'), b: took }) }
    case 'Failed':
      // Compared with null, not by truthiness, so that an exit code of 0 would still be told as a
      // code.
      return { state: 'blocked', word: exitCode === null ? translate('state.blocked') : exitText(exitCode) }
    case 'TimedOut':
      return { state: 'blocked', word: translate('work.job_out_of_time') }
    case 'Killed':
      return { state: 'resting', word: translate('state.stopped') }
    default:
      // Any other status rests and shows just how long it took.
      return { state: 'resting', word: took }
  }
}

const exitText = (code: number) => translate('work.job_exited', { code: formatNumber(code) })

/** False unless the Engine says that this very command runs no more. */
export async function stopJob(host: EngineHost, threadId: string, jobId: string): Promise<boolean> {
  const params = { id: threadId, job: jobId }
  const { body } = await ask(host, 'POST /v1/threads/{id}/jobs/{job}/kill', { params })
  // `jobsOf` reads a list, so the single job is wrapped in one. No body, or no job read from it,
  // leaves undefined and ends in false.
  const job = body && jobsOf({ jobs: [body.job] })?.[0]
  if (!job || job.id !== jobId || job.stale || job.status === 'Running') return false
  // An answer that names no thread is accepted; one that names a different thread doesn't count as
  // a stop of this job.
  return job.threadId === null || job.threadId === threadId
}
