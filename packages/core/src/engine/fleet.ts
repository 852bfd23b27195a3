/**
 * Missions: work that several agents do side by side, in one folder. Each worker is a conversation that no list shows; in
 * the coordinator's conversation mission and workers are agents. An Engine without missions answers 404, 405 or 501.
 */
import {
  amount,
  anything,
  count,
  countOrNone,
  flagOrFalse,
  lenient,
  listOfWords,
  orElse,
  orNull,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNone,
  wordsOrNull,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import { AgentMailEnvelope, MailReceipt, NewMail } from './agentMail.ts'
import type { Lines } from './line.ts'

const number = orElse(amount, 0)
const numberOrNull = orNull(amount)
/** One wrong element makes it empty. */
const listOf = <One extends z.ZodType>(one: One) => late(() => orElse(z.array(one), []))

export const RunLifecycle = late(() =>
  z.enum(['pending', 'queued', 'running', 'paused', 'completed', 'failed', 'cancelled']),
)
/** 'pending' until it is started. 'paused': nobody is at work, and something is left to do. */
export type RunLifecycle = z.infer<typeof RunLifecycle>

/** How many of its tasks stand how. */
export const FleetRunStatus = record(() => ({
  ...{ runs: number, queued: number, running: number, completed: number, partial: number, failed: number },
  ...{ restarted: number, escalated: number, transport_failed: number, task_failed: number, verifier_failed: number },
  ...{ cancelled: number, stale: number },
  workers: orElse(z.record(words, words), {}),
}))
export type FleetRunStatus = z.infer<typeof FleetRunStatus>

export const FleetTask = record(() => ({
  task_id: someWords,
  /** 'enqueued', 'leased', 'completed', 'failed' or 'cancelled'. */
  status: orElse(words, 'enqueued'),
  /** The worker that is at it. */
  leased_to: wordsOrNull,
  attempts: number,
}))

export const FleetTaskSpec = record(() => ({
  id: someWords,
  name: wordsOrEmpty,
  description: wordsOrNull,
  objective: wordsOrNull,
  worker: orNull(record(() => ({ agent_profile: wordsOrNull, model: wordsOrNull, provider: wordsOrNull }))),
}))

/** Among the agents of a conversation, a mission is known by its run. */
export const isMissionId = (run: string | null): boolean => run?.startsWith('mission_') ?? false

export const FleetRun = record(() => ({
  id: someWords,
  name: wordsOrNull,
  lifecycle_status: orElse(words, 'unknown'),
  status: orNull(FleetRunStatus),
  target: wordsOrNull,
  workflow: orNull(record(() => ({ id: someWords, kind: orElse(words, 'parallel') }))),
  roles: listOfWords,
  task_count: number,
  worker_count: number,
  tasks: listOf(FleetTask),
  task_specs: listOf(FleetTaskSpec),
  /** As they came with the mission, letter by letter. */
  labels: z.record(words, words).default({}),
  /** The conversation that it belongs to. */
  coordinator_thread_id: wordsOrNone,
  created_at: wordsOrNull,
  updated_at: wordsOrNull,
  completed_at: wordsOrNull,
}))
export type FleetRun = z.infer<typeof FleetRun>

export const FleetArtifact = record(() => ({
  kind: orElse(words, 'other'),
  path: wordsOrEmpty,
  checksum: wordsOrNull,
  mime_type: wordsOrNull,
  size_bytes: numberOrNull,
}))

export const FleetWorker = record(() => ({
  worker_id: someWords,
  /** 'starting', 'busy', 'online', 'draining', 'offline', 'completed', 'failed' … */
  status: orElse(words, 'unknown'),
  ...{ run_id: wordsOrNull, task_id: wordsOrNull, objective: wordsOrNull, role: wordsOrNull, host: wordsOrNull },
  external_agent: wordsOrNull,
  external_agent_transport: orNull(z.enum(['acp', 'cli'])),
  latest_heartbeat_at: wordsOrNull,
  latest_event: orNull(
    record(() => ({
      ...{ seq: number, run_id: wordsOrEmpty, worker_id: wordsOrEmpty, task_id: wordsOrNull, timestamp: wordsOrNull },
      label: wordsOrEmpty,
      payload: anything,
    })),
  ),
  artifacts: listOf(FleetArtifact),
  last_error: wordsOrNull,
  /** What it waits for: words, or a record with `kind` ("question" or "approval"), its `id` and `message`. */
  alert_state: anything,
  runtime_state: orNull(
    record(() => ({
      ...{ agent_status: wordsOrNull, latest_message: wordsOrNull, error: wordsOrNull, result_summary: wordsOrNull },
      steps_taken: number,
      has_session: flagOrFalse,
    })),
  ),
}))
export type FleetWorker = z.infer<typeof FleetWorker>

/** How one attempt at a task has ended. */
export const FleetReceipt = record(() => ({
  run_id: someWords,
  task_id: someWords,
  worker_id: wordsOrEmpty,
  attempt: number,
  terminal_seq: numberOrNull,
  completed_at: wordsOrNull,
  /** 'pass' only where a check ran after the last change and found nothing wrong; 'skip' where none ran. */
  result: orElse(words, 'unknown'),
  /** What the worker has said of it. */
  summary: wordsOrNone,
  failure_kind: wordsOrNull,
  failure_class: wordsOrNull,
  retry_eligible: flagOrFalse,
  resolved_route: orNull(
    record(() => ({
      provider_id: someWords,
      wire_model_id: someWords,
      protocol: wordsOrNull,
      reasoning_effort: wordsOrNull,
    })),
  ),
  score: orNull(record(() => ({ value: z.number(), max: orNull(z.number()), notes: wordsOrNull }))),
  artifacts: listOf(FleetArtifact),
  saved_session_id: wordsOrNull,
  evidence_available: flagOrFalse,
}))
export type FleetReceipt = z.infer<typeof FleetReceipt>

export const FleetEvidence = record(() => ({
  run_id: someWords,
  task_id: someWords,
  path: wordsOrEmpty,
  checksum: wordsOrNull,
  size_bytes: number,
  truncated: flagOrFalse,
  /** Text, or a record with `summary`, `checks`, `screenshots` and `artifacts`. */
  content: anything,
}))
export type FleetEvidence = z.infer<typeof FleetEvidence>

/** What a mission is made of. Refused with 400, in words for the person, where a task could never run. */
export const NewFleetRun = late(() =>
  z.object({
    name: words,
    labels: z.record(words, words),
    target: z.literal('this_computer'),
    /** Without it the mission begins a conversation of its own when it is started. */
    coordinator_thread_id: words.optional(),
    roles: z.array(z.object({ name: words })),
    max_workers: count,
    workflow: z.object({
      id: words,
      kind: z.literal('parallel'),
      tasks: z.array(
        z.object({
          id: words,
          name: words,
          workspace: z.object({ writable_paths: z.array(words) }).optional(),
          objective: words,
          instructions: words,
          worker: z.object({
            role: words,
            agent_profile: words.optional(),
            model: words.optional(),
            provider: words.optional(),
          }),
        }),
      ),
    }),
  }),
)
export type NewFleetRun = z.input<typeof NewFleetRun>

const member = () => ({
  thread_id: words.nullable(),
  saved_session_id: words.nullable(),
  availability: z.enum(['thread', 'saved_session', 'unavailable']),
})
/** Who can write to whom. */
export const FleetMembership = record(() => ({
  run_id: someWords,
  coordinator: record(() => ({ ...member(), assigned_thread_id: someWords })).nullable(),
  workers: z.array(record(() => ({ ...member(), task_id: someWords, name: words, worker_id: someWords.nullable() }))),
}))
export type FleetMembership = z.infer<typeof FleetMembership>

/** One thing that has happened in a mission. */
export const FleetEvent = record(() => ({
  /** "fev1_" and what follows: from there on the next ones can be asked for. */
  cursor: someWords,
  event: someWords,
  run_id: someWords,
  worker_id: wordsOrNull,
  task_id: wordsOrNull,
  timestamp: wordsOrNull,
  worker_seq: numberOrNull,
  payload: anything,
}))
export type FleetEvent = z.infer<typeof FleetEvent>

export const fleetEventLines = {
  /** 409 when what follows the cursor is no longer kept. */
  'GET /v1/fleet/runs/{id}/events/replay': {
    query: { after: words.nullish(), limit: count.nullish() },
    answer: record(() => ({
      run_id: someWords,
      events: lenient(FleetEvent),
      has_more: flagOrFalse,
      history_truncated: flagOrFalse,
      next_cursor: wordsOrNull,
    })),
  },
} satisfies Lines

const action = { run_id: someWords, action: wordsOrEmpty }

/** Of the Engine's folder. */
export const fleetRunLines = {
  /** The newest 50. With the id of a conversation also those that it leads from elsewhere. */
  'GET /v1/fleet/runs': { query: { thread_id: wordsOrNone }, answer: record(() => ({ runs: lenient(FleetRun) })) },
  /** 201: it waits to be started. */
  'POST /v1/fleet/runs': {
    body: NewFleetRun,
    answer: record(() => ({ execution: words, run: FleetRun, warnings: z.array(words).optional() })),
  },
  'GET /v1/fleet/runs/{id}': { answer: FleetRun },
  /** Goes on with what isn't done. Nothing new where it is at work already. */
  'POST /v1/fleet/runs/{id}/start': {
    answer: record(() => ({
      ...action,
      execution: orElse(words, 'scheduled'),
      target: wordsOrNull,
      leased: number,
      queued: number,
      worker_ids: listOfWords,
    })),
  },
  /** All that isn't done is given up. */
  'POST /v1/fleet/runs/{id}/stop': {
    answer: record(() => ({ ...action, stopped: number, status: orNull(FleetRunStatus) })),
  },
  'GET /v1/fleet/runs/{id}/workers': { answer: record(() => ({ workers: lenient(FleetWorker) })) },
  'GET /v1/fleet/runs/{id}/receipts': { answer: record(() => ({ receipts: lenient(FleetReceipt) })) },
  'GET /v1/fleet/runs/{id}/receipts/{task}/evidence': { answer: FleetEvidence },
  'GET /v1/fleet/runs/{id}/membership': { answer: FleetMembership },
} satisfies Lines

const Worker = late(() =>
  z.union([record(() => ({ worker: FleetWorker })).transform((one) => one.worker), FleetWorker]),
)

export const fleetWorkerLines = {
  /** Ends its turn; its task stays open. */
  'POST /v1/fleet/workers/{id}/interrupt': { answer: Worker },
  /** Gives its task up. */
  'POST /v1/fleet/workers/{id}/stop': { answer: Worker },
  /** A new attempt, in the same conversation. */
  'POST /v1/fleet/workers/{id}/restart': { answer: Worker },
} satisfies Lines

/** What the members of a mission write to each other, in one order for all. */
export const fleetBoardLines = {
  'GET /v1/fleet/runs/{id}/board': {
    /** The number of the last message known; 0 for none. */
    query: { after: count, limit: count },
    answer: record(() => ({
      run_id: someWords,
      events: z.array(record(() => ({ sequence: z.int().min(1), envelope: AgentMailEnvelope }))),
      next_after: count,
      has_more: z.boolean(),
    })),
  },
  'POST /v1/fleet/runs/{id}/board': { body: NewMail, answer: MailReceipt },
} satisfies Lines

export const SavedSession = record(() => ({
  id: someWords,
  title: wordsOrNull,
  workspace: wordsOrNull,
  message_count: orNull(z.number()),
  /** Above 0 for one that another session has begun. */
  spawn_depth: orNull(z.number()),
  archived: orNull(z.boolean()),
}))
export type SavedSession = z.infer<typeof SavedSession>

/** Ours has none: whoever works in a terminal does so with a program of its own. */
export const terminalSessionLines = {
  'GET /v1/sessions/summary': { query: { limit: countOrNone }, answer: late(() => z.array(SavedSession)) },
} satisfies Lines

/** A worker's session that nobody has open, or one that was begun in a terminal. */
export const savedSessionLines = {
  /** The same session gives the same conversation. */
  'POST /v1/sessions/{id}/resume-thread': { answer: record(() => ({ thread_id: someWords })) },
} satisfies Lines
