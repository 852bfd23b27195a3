/** Commands that go on while the agent does something else, and those that a page has started under a key of its own. */
import { count, flagOrNull, orNull, record, someWords, words, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const JobStatus = late(() => z.enum(['Running', 'Completed', 'Failed', 'Killed', 'TimedOut']))

export const Job = record(() => ({
  /** One of the two is there. */
  job_id: wordsOrNull,
  id: wordsOrNull,
  thread_id: wordsOrNull,
  command: words,
  status: JobStatus,
  background: flagOrNull,
  /** Nobody watches it any more. */
  stale: flagOrNull,
  cwd: wordsOrNull,
  /** 'client' for those that a page has started. */
  owner: wordsOrNull,
  /** Runs in the Engine that was asked, and ends with it. */
  here: flagOrNull,
  exit_code: orNull(z.number()),
  elapsed_ms: orNull(z.number()),
  /** The end of what it has written. */
  stdout_tail: wordsOrNull,
  stderr_tail: wordsOrNull,
}))
export type Job = z.infer<typeof Job>

/** One that can't be read makes it none: a job that is missing looks as if it had ended. */
export const Jobs = record(() => ({ jobs: z.array(Job) }))
export type Jobs = z.infer<typeof Jobs>

/** What a job is for. Jobs of purpose `command` run in a POSIX shell on every system. */
export const JobPurpose = late(() => z.enum(['setup', 'run', 'archive', 'command']))
export type JobPurpose = z.infer<typeof JobPurpose>

const common = () => ({
  /** The key under which it was started. */
  id: someWords,
  store_id: someWords,
  thread_id: someWords,
  workspace: someWords,
  cwd: someWords,
  purpose: JobPurpose,
  created_at_ms: count,
  updated_at_ms: count,
})

/** One request to run a command. It runs once, however often the request comes. */
export const JobOperation = late(() =>
  z.discriminatedUnion('status', [
    z.looseObject({
      ...common(),
      status: z.literal('running'),
      job_id: someWords,
      job_status: z.null(),
      exit_code: z.null(),
    }),
    z.looseObject({
      ...common(),
      status: z.literal('completed'),
      job_id: someWords,
      job_status: z.enum(['Completed', 'Failed', 'Killed', 'TimedOut']),
      exit_code: z.int().nullable(),
    }),
    z.looseObject({
      ...common(),
      status: z.literal('rejected'),
      job_id: z.null(),
      job_status: z.null(),
      exit_code: z.null(),
    }),
    z.looseObject({
      ...common(),
      status: z.literal('unknown'),
      job_id: someWords.nullable(),
      job_status: z.null(),
      exit_code: z.null(),
    }),
  ]),
)
export type JobOperation = z.infer<typeof JobOperation>

export const JobRecord = record(() => ({
  job_id: someWords,
  thread_id: words,
  command: words,
  status: JobStatus,
  exit_code: z.number().nullish(),
  stale: z.boolean(),
  stdout_tail: words.optional(),
  stderr_tail: words.optional(),
}))
export type JobRecord = z.infer<typeof JobRecord>

export const JobStartAnswer = record(() => ({
  job: JobRecord.nullable(),
  operation: JobOperation,
  request_fingerprint: z.string().regex(/^[0-9a-f]{64}$/),
}))
export type JobStartAnswer = z.infer<typeof JobStartAnswer>

const JobOperations = record(() => ({ operations: z.array(JobOperation) }))

export const jobLines = {
  'GET /v1/jobs': { answer: Jobs, often: true },
  'GET /v1/threads/{id}/jobs': { answer: Jobs },
} satisfies Lines

export const operationLines = {
  'POST /v1/threads/{id}/jobs': {
    body: late(() =>
      z.object({
        command: words,
        timeout_ms: count,
        env: z.record(z.string(), z.string()),
        operation_key: someWords,
        purpose: JobPurpose,
        expected_store_id: someWords,
        expected_workspace: someWords,
      }),
    ),
    answer: JobStartAnswer,
  },
  'POST /v1/threads/{id}/jobs/{job}/kill': { answer: record(() => ({ job: Job })) },
  'GET /v1/job-operations': { answer: JobOperations },
  'GET /v1/threads/{id}/job-operations': { answer: JobOperations },
  'GET /v1/threads/{id}/job-operations/{key}': { answer: JobStartAnswer },
} satisfies Lines
