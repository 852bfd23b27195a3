/** Commands that go on while the agent does something else. */
import { flagOrNull, orNull, record, words, wordsOrNull } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { Lines } from './line.ts'

const Job = record(() => ({
  /** One of the two is there. */
  job_id: wordsOrNull,
  id: wordsOrNull,
  thread_id: wordsOrNull,
  command: words,
  status: z.enum(['Running', 'Completed', 'Failed', 'Killed', 'TimedOut']),
  background: flagOrNull,
  /** Nobody watches it any more. */
  stale: flagOrNull,
  cwd: wordsOrNull,
  owner: wordsOrNull,
  exit_code: orNull(z.number()),
  elapsed_ms: orNull(z.number()),
  /** The end of what it has written. */
  stdout_tail: wordsOrNull,
  stderr_tail: wordsOrNull,
}))

/** One that can't be read makes it none: a job that is missing looks as if it had ended. */
export const Jobs = record(() => ({ jobs: z.array(Job) }))
export type Jobs = z.infer<typeof Jobs>

export const jobLines = {
  'GET /v1/jobs': { answer: Jobs },
  'GET /v1/threads/{id}/jobs': { answer: Jobs },
} satisfies Lines
