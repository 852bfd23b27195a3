/** What the agent does by itself: routines, which come again, and check-ins, which come once. Times are ISO texts in UTC. */
import {
  anything,
  count,
  flagOrFalse,
  flagOrNull,
  listOfWords,
  listUnder,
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
import type { Lines } from './line.ts'

export const longestRoutineName = 80
export const longestInstructions = 4000

export const RunStatus = late(() => z.enum(['queued', 'running', 'completed', 'failed', 'canceled']))
export type RunStatus = z.infer<typeof RunStatus>

/** One time that a routine was due, or that the person has started it. */
export const AutomationRun = record(() => ({
  id: someWords,
  automation_id: words,
  status: orElse(RunStatus, 'queued'),
  /** It works no further until the person has answered. */
  needs_person: flagOrFalse,
  /** By this it is stopped. */
  task_id: wordsOrNull,
  thread_id: wordsOrNull,
  computer_id: wordsOrNull,
  error: wordsOrNull,
  scheduled_for: wordsOrNull,
  ended_at: wordsOrNull,
  dispatch: orNull(
    record(() => ({
      accepted: z.boolean(),
      request: record(() => ({ workspace: wordsOrNull, allow_shell: flagOrNull })),
    })),
  ),
}))
export type AutomationRun = z.infer<typeof AutomationRun>

export const Automation = record(() => ({
  id: someWords,
  name: wordsOrEmpty,
  prompt: wordsOrEmpty,
  rrule: wordsOrEmpty,
  /** One whose rule has no time left is paused. */
  status: orElse(z.enum(['active', 'paused']), 'active'),
  is_over: flagOrFalse,
  /** Its last time came and nothing ran. 'missed' until the person has decided. */
  unkept: orNull(z.enum(['missed', 'skipped'])),
  next_run_at: wordsOrNull,
  last_run_at: wordsOrNull,
  /** Each run goes on there; null: each has a conversation of its own. */
  destination_thread_id: wordsOrNull,
  model: wordsOrNull,
  model_provider: wordsOrNull,
  model_provider_id: wordsOrNull,
  /** The folder that it works in. */
  cwds: listOfWords,
  allow_shell: flagOrNull,
  trust_mode: flagOrNull,
  auto_approve: flagOrNull,
  revision: orElse(count, 0),
  latest_run: orNull(AutomationRun),
}))
export type Automation = z.infer<typeof Automation>

/** Runs that fell due while nobody could start them: the newest of each routine. */
export const MissedRun = record(() => ({
  automation_id: someWords,
  name: wordsOrEmpty,
  owed: orNull(record(() => ({ due_at: someWords, detected_at: wordsOrNull }))),
}))
export type MissedRun = z.infer<typeof MissedRun>

const model = () => ({ model: wordsOrNone, model_provider: wordsOrNone, model_provider_id: wordsOrNone })
/** A run never has these rights. The Engine refuses whoever asks for one. */
const withoutRights = () => ({
  allow_shell: z.literal(false),
  trust_mode: z.literal(false),
  auto_approve: z.literal(false),
})

/** What can never run is refused, with the reason in words. */
export const NewAutomation = late(() =>
  z.object({
    name: words,
    prompt: words,
    /** By the clock of this computer. `FREQ=ONCE;AT=<ISO>` for a single time. */
    rrule: words,
    ...withoutRights(),
    destination_thread_id: wordsOrNone,
    /** One folder; without it the Engine's own. */
    cwds: z.array(words).optional(),
    ...model(),
  }),
)
export type NewAutomation = z.input<typeof NewAutomation>

/** What is missing stays as it was; null clears it. */
export const AutomationChanges = late(() =>
  z.object({
    name: words.optional(),
    prompt: words.optional(),
    rrule: words.optional(),
    destination_thread_id: wordsOrNone,
    ...model(),
  }),
)
export type AutomationChanges = z.input<typeof AutomationChanges>

/** Of the record as the person has seen it. Another one is refused. */
const revision = { expected_revision: count }

export const automationLines = {
  'GET /v1/automations': { answer: listUnder('automations', Automation) },
  'POST /v1/automations': { body: NewAutomation, answer: Automation },
  'GET /v1/automations/missed': { answer: late(() => z.array(MissedRun)) },
  'GET /v1/automations/{id}': { answer: Automation },
  'PATCH /v1/automations/{id}': { query: revision, body: AutomationChanges, answer: Automation },
  'DELETE /v1/automations/{id}': { answer: anything },
  'POST /v1/automations/{id}/pause': { query: revision, answer: Automation },
  'POST /v1/automations/{id}/resume': { query: revision, answer: Automation },
  /** Also for a paused one. */
  'POST /v1/automations/{id}/run': { answer: AutomationRun },
  /** The newest first. */
  'GET /v1/automations/{id}/runs': { query: { limit: count }, answer: late(() => z.array(AutomationRun)) },
  'POST /v1/automations/{id}/missed/run': { answer: AutomationRun },
  'POST /v1/automations/{id}/missed/skip': { answer: anything },
} satisfies Lines

/** A message of the person that is sent later. */
export const Trigger = record(() => ({
  trigger_id: someWords,
  task_id: wordsOrNull,
  fire_at: words,
  message: wordsOrEmpty,
  status: orElse(z.enum(['pending', 'dispatching', 'fired', 'canceled', 'failed']), 'pending'),
  destination_thread_id: wordsOrNull,
  thread_id: wordsOrNull,
  workspace: wordsOrNull,
  fired_at: wordsOrNull,
  /** How the work stands that it has begun. */
  task_status: orNull(RunStatus),
  needs_person: flagOrFalse,
  error: wordsOrNull,
}))
export type Trigger = z.infer<typeof Trigger>

/** The work that a run or a check-in has begun. */
export const EngineTask = record(() => ({
  id: someWords,
  status: orElse(RunStatus, 'queued'),
  needs_person: flagOrFalse,
  prompt_summary: wordsOrEmpty,
  workspace: wordsOrNull,
  computer_id: wordsOrNull,
  name: wordsOrNull,
  destination_thread_id: wordsOrNull,
  thread_id: wordsOrNull,
  turn_id: wordsOrNull,
  /** Above 0 once the person has stopped it. */
  cancel_requested_seq: orNull(count),
  created_at: wordsOrNull,
  ended_at: wordsOrNull,
  error: wordsOrNull,
  terminal_reason: wordsOrNull,
}))
export type EngineTask = z.infer<typeof EngineTask>

export const taskLines = {
  'GET /v1/triggers': { query: { limit: count }, answer: late(() => z.array(Trigger)) },
  'POST /v1/triggers': {
    body: late(() => z.object({ thread_id: words, workspace: wordsOrNone, fire_at: words, message: words })),
    answer: Trigger,
  },
  'GET /v1/triggers/{id}': { answer: Trigger },
  'DELETE /v1/triggers/{id}': { answer: Trigger },
  'GET /v1/tasks': { query: { limit: count }, answer: record(() => ({ tasks: z.array(EngineTask) })) },
  'GET /v1/tasks/{id}': { answer: EngineTask },
  'POST /v1/tasks/{id}/cancel': { answer: EngineTask },
} satisfies Lines

/** The tool by which the agent makes a routine. It always asks, and this is the input that the person is shown. */
export const routineTool = 'create_routine'
export const ProposedRoutine = record(() => ({
  name: words,
  prompt: words,
  rrule: words,
  /** Where it works. */
  workspace: words,
  /** The conversation that it goes on in; null: each run has one of its own. */
  destination_thread_id: wordsOrNull,
}))
export type ProposedRoutine = z.infer<typeof ProposedRoutine>
