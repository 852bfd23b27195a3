/** Which Engine this is, and what it can. */
import { anything, record, words } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { Lines } from './line.ts'

/** What not every Engine can. */
export type Capability =
  | 'thread_scoped_reads'
  | 'thread_scoped_file_writes'
  | 'thread_scoped_git_writes'
  | 'thread_scoped_terminals'
  | 'worktrees'
  | 'job_operations'
  | 'search_consent'
  | 'exact_route_thread_create'
  | 'thread_patch_undo_turn_id'
  /** It says what a folder's rules, skills and tools cost before a conversation has begun there. */
  | 'workspace_customizations'
  /** Missions can be made, and run here. */
  | 'fleet_run_create'
  | 'fleet_local_target'
  /** A task can name its provider, and keeps to it. */
  | 'fleet_worker_provider_pins'
  /** The person chooses for each provider which models workers may have. */
  | 'fleet_worker_model_pool'
  /** The members of a mission write to each other. */
  | 'fleet_mission_board'

/** As hosts demand it before they give an Engine any work. */
export const RuntimeInfo = record(() => ({
  service: words,
  runtime_api_version: words,
  ridavuz_version: words,
  ridavuz_commit: words.optional(),
  version: anything,
  auth_required: z.boolean(),
  bind_host: words,
  port: z.int(),
  sandbox: anything,
  /** Where operations are kept. All Engines of a profile have the same one. */
  job_operation_store_id: anything,
  /** Another one after each change of the person's settings file. */
  settings_file: words.optional(),
  /** Another one after each change of routines, their runs, check-ins and tasks. */
  schedule: words.optional(),
  /** The conversation that was begun last, by whomever. */
  newest_thread: words.optional(),
  capabilities: record(() => ({
    threads: z.boolean(),
    turns: z.boolean(),
    event_replay: z.boolean(),
    turn_operation_idempotency: z.boolean(),
  })),
}))

export const infoLines = { 'GET /v1/runtime/info': { answer: RuntimeInfo, often: true } } satisfies Lines
