/** A job as callers read it. */
import type { Job, JobOperation, JobStartAnswer } from '#core/engine/jobs.ts'
import { type KeptJob, ofAgent } from './kept.ts'

/**
 * Callers know an operation by the key they asked with, so `id` is the key and the job's own id
 * goes out as `job_id`. After the two checks only an EndedAs is left, which is what lets
 * `job.status` stand as `job_status`.
 */
export function operationOf(job: KeptJob, store: string): JobOperation {
  const common = {
    id: job.key,
    store_id: store,
    thread_id: job.thread,
    workspace: job.workspace,
    cwd: job.workspace,
    purpose: job.purpose,
    created_at_ms: job.created_at,
    updated_at_ms: job.updated_at,
  }
  // It never ran, so there is no job to name: even the id that the row has is held back.
  if (job.status === 'Rejected')
    return { ...common, status: 'rejected', job_id: null, job_status: null, exit_code: null }
  if (job.status === 'Running') {
    return { ...common, status: 'running', job_id: job.id, job_status: null, exit_code: null }
  }
  return { ...common, status: 'completed', job_id: job.id, job_status: job.status, exit_code: job.exit_code }
}

/**
 * The fingerprint goes back as it was kept. The tails are whatever the row was read with: from
 * `jobByKey` that is the whole output, not just its end.
 */
export const startAnswerOf = (job: KeptJob, store: string): JobStartAnswer => ({
  operation: operationOf(job, store),
  request_fingerprint: job.fingerprint,
  job:
    job.status === 'Rejected'
      ? null
      : {
          job_id: job.id,
          thread_id: job.thread,
          command: job.command,
          status: job.status,
          exit_code: job.exit_code,
          stale: false,
          stdout_tail: job.output,
          stderr_tail: job.errors,
        },
})

/** `here`: this Engine runs it. */
export const jobOf = (job: KeptJob, now: number, here: boolean): Job => ({
  job_id: job.id,
  thread_id: job.thread,
  command: job.command,
  status: job.status === 'Rejected' ? 'Failed' : job.status,
  background: job.purpose !== 'command',
  stale: false,
  cwd: job.workspace,
  owner: job.fingerprint === ofAgent ? 'agent' : 'client',
  here,
  exit_code: job.exit_code,
  elapsed_ms: Math.max(0, (job.runner ? now : job.updated_at) - job.created_at),
  stdout_tail: job.output,
  stderr_tail: job.errors,
})
