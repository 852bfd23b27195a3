/** The agents that conversations have started. */
import { OperationKey, text } from '#core/records/fields.ts'
import {
  anything,
  count,
  countOrNone,
  lenient,
  moment,
  orNull,
  PersonRef,
  record,
  someWords,
  words,
  wordsOrNone,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'
import { longestPrompt } from './turns.ts'

/** What an agent used. Its cost is in millionths of a US dollar. */
export const AgentUsage = record(() => ({
  status: words.optional(),
  input_tokens: countOrNone,
  output_tokens: countOrNone,
  total_tokens: countOrNone,
  cost_microusd: countOrNone,
  note: words.optional(),
}))
export type AgentUsage = z.infer<typeof AgentUsage>

export const FileChange = record(() => ({
  path: someWords,
  added: orNull(count),
  removed: orNull(count),
  patch: orNull(words),
  diff: orNull(words),
}))
export type FileChange = z.infer<typeof FileChange>

/** Where an agent was sent, and what for. */
export const AgentDispatch = record(() => ({
  title: wordsOrNone,
  environment: wordsOrNone,
  repository: wordsOrNone,
  base: wordsOrNone,
  branch: wordsOrNone,
  cloud: orNull(z.boolean()),
  issue: orNull(record(() => ({ number: z.int().nullish(), title: wordsOrNone, url: wordsOrNone }))),
  requester: orNull(PersonRef),
  pr: orNull(
    record(() => ({
      title: wordsOrNone,
      url: wordsOrNone,
      repository: wordsOrNone,
      number: orNull(z.int().min(1)),
      draft: orNull(z.boolean()),
      head_sha: wordsOrNone,
    })),
  ),
  changes: orNull(lenient(FileChange)),
}))
export type AgentDispatch = z.infer<typeof AgentDispatch>

/** Which limit ended an agent. */
export const LimitKind = z.enum(['step', 'wall_time'])
export type LimitKind = z.infer<typeof LimitKind>

export const AgentRun = record(() => ({
  limit_kind: orNull(LimitKind),
  usage: orNull(AgentUsage),
  spec: record(() => ({
    worker_id: words,
    run_id: words.optional(),
    session_name: wordsOrNone,
    objective: wordsOrNone,
    parent_run_id: wordsOrNone,
    model: wordsOrNone,
    spawn_depth: countOrNone,
  })),
  /** The thread that started it. */
  owner_session_id: words.default(''),
  runtime_origin_turn_id: wordsOrNone,
  parent_run_id: wordsOrNone,
  /** The agent that was at the same part before it. */
  follows: wordsOrNone,
  title: wordsOrNone,
  profile_id: wordsOrNone,
  fleet_role: wordsOrNone,
  status: words,
  created_at_ms: orNull(moment),
  updated_at_ms: orNull(moment),
  started_at_ms: orNull(moment),
  completed_at_ms: orNull(moment),
  pending_request: anything,
  dispatch: orNull(AgentDispatch),
  /** Some Engines tell these only where one run is read alone. */
  result_summary: anything,
  error: anything,
}))
export type AgentRun = z.infer<typeof AgentRun>

export const AgentRuns = record(() => ({ runs: z.array(AgentRun).default([]) }))

export const MemberStartBody = late(() =>
  z.strictObject({
    operation_key: OperationKey,
    member_id: text(1, 256),
    display_name: text(1, 256),
    prompt: text(1, longestPrompt),
    fleet: z.unknown(),
  }),
)

export const agentRunLines = {
  /** All of one conversation; without its id those that are at work, and the newest that ended within a day. */
  'GET /v1/agent-runs': { query: { thread_id: wordsOrNone }, answer: AgentRuns },
  'GET /v1/agent-runs/{run}': { answer: AgentRun },
  /** With 202 it is only on its way to an end, and another Engine may leave out the run. */
  'POST /v1/agent-runs/{run}/cancel': { answer: AgentRun },
} satisfies Lines

/** For Engines that take such members from pages. Ours has missions. */
export const memberLines = {
  /** With 202 it has to wait, and isn't named yet. */
  'POST /v1/threads/{id}/members': {
    body: MemberStartBody,
    answer: record(() => ({ agent_id: words, run_id: wordsOrNone })),
  },
} satisfies Lines
