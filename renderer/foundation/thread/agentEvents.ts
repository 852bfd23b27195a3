/** What the Engine tells of an agent's life: it starts, goes on step by step, says something, and ends once. */
import type { EngineItem } from '#core/engine/conversation.ts'
import { isMissionId } from '#core/engine/fleet.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import type { EngineEvent, Payload } from '#renderer/foundation/wire/events.ts'
import {
  agentKeyOf,
  ensureAgent,
  ensureDispatchEntry,
  isLimitStatus,
  putAgent,
  reasonIn,
  rememberSeen,
  setAgentWaiting,
} from './agents.ts'
import { addNotice, upsertEntry } from './entries.ts'
import { addActivity } from './state.ts'
import type { AgentCompletion, ThreadActivity, ThreadAgent, ThreadState } from './types.ts'

const authorOfTurn = ({ turns }: ThreadState, turnId: string | null | undefined) =>
  turns.get(turnId ?? '')?.author ?? null

/**
 * What the event says goes before what is known of the agent, and `??` keeps the known value where
 * the event is silent. `agentCompleted` does it mostly the other way round.
 */
export function agentSpawned(
  before: ThreadState,
  spawned: Payload<'agent.spawned'>,
  event: EngineEvent,
  at: string | null,
): ThreadState {
  const { state, key, agent } = ensureAgent(before, spawned.agent_id, spawned.agent_name)
  const itemId = spawned.item?.id ?? event.item_id
  // An item already seen was counted before. An event without an item id can't be recognised and
  // is applied again.
  if (itemId && agent.seen.includes(itemId)) return state
  const dispatch = spawned.dispatch ?? agent.dispatch
  // The start may be told after the end: then `completed` stays and the status is left alone, so
  // the agent doesn't come back to life. `startedAt` keeps the first time known.
  const started: ThreadAgent = {
    ...agent,
    spawned: true,
    runId: spawned.run_id ?? agent.runId,
    name: spawned.agent_name ?? agent.name,
    title: spawned.title ?? dispatch?.title ?? agent.title,
    profileId: spawned.profile_id ?? agent.profileId,
    fleetRole: spawned.fleet_role ?? agent.fleetRole,
    model: spawned.model ?? agent.model,
    dispatch,
    requester: dispatch?.requester ?? agent.requester ?? authorOfTurn(state, event.turn_id),
    originTurnId: event.turn_id ?? agent.originTurnId,
    parentRunId: spawned.parent_run_id ?? agent.parentRunId,
    follows: spawned.follows ?? agent.follows,
    spawnDepth: spawned.spawn_depth ?? agent.spawnDepth,
    workerStatus: agent.completed ? agent.workerStatus : (spawned.worker_status ?? agent.workerStatus),
    startedAt: agent.startedAt ?? at,
    lastAt: at,
    seen: rememberSeen(agent.seen, itemId),
  }
  // The agent is put into the state before `ensureDispatchEntry` is asked for its entry by key. A
  // new start also clears the outcome that the last end left.
  const next = ensureDispatchEntry({ ...putAgent(takePlace(state, started), started), lastOutcome: null }, key)
  return addActivity(next, activityOf(key, 'started', at))
}

/** Who begins an interrupted part anew is another agent. The one before can't go on any more. */
function takePlace(state: ThreadState, { follows }: ThreadAgent): ThreadState {
  const earlier = state.agents.get(agentKeyOf(state, follows) ?? '')
  // Only an interrupted agent is replaced. If `follows` names nobody known, or one that is still
  // running or ended otherwise, the state stays as it is.
  if (earlier?.completed?.workerStatus !== 'interrupted') return state
  return putAgent(state, { ...earlier, completed: { ...earlier.completed, continuable: false } })
}

/**
 * All kinds but `started` share the id part `end`, so `ready`, `stopped` and `blocked` of one
 * agent have the same id. Steps need ids of their own and pass them in `more`, which is spread
 * last and therefore wins.
 */
const activityOf = (
  agentKey: string,
  kind: ThreadActivity['kind'],
  at: string | null,
  more: Partial<ThreadActivity> = {},
): ThreadActivity => ({
  id: `activity:${kind === 'started' ? 'started' : 'end'}:${agentKey}`,
  kind,
  at,
  agentKey,
  actor: null,
  label: null,
  remember: false,
  ...more,
})

export function agentProgressed(
  before: ThreadState,
  progress: Payload<'agent.progress'>,
  _event: EngineEvent,
  at: string | null,
): ThreadState {
  const { state, key, agent } = ensureAgent(before, progress.agent_id, progress.agent_name)
  // Progress that comes after the end is dropped; otherwise its `worker_status` would overwrite
  // the final one.
  if (agent.completed) return state
  // Needs the agent as it was before this event, since a new step is told by comparing with the
  // old number.
  const { steps, label } = stepsAfter(agent, progress, at)
  const step = progress.step ?? agent.step
  let next = putAgent(state, {
    ...agent,
    name: agent.name ?? progress.agent_name ?? null,
    title: progress.title ?? agent.title,
    workerStatus: progress.worker_status ?? agent.workerStatus,
    step,
    totalSteps: progress.total_steps ?? agent.totalSteps,
    parentRunId: progress.parent_run_id ?? agent.parentRunId,
    spawnDepth: progress.spawn_depth ?? agent.spawnDepth,
    steps,
    lastAt: at,
  })
  const approval = next.approvals.get(progress.approval_id ?? '')
  // Progress may name an approval that has been answered meanwhile; the agent is marked as waiting
  // only while the approval itself still waits.
  if (approval?.state === 'waiting') next = setAgentWaiting(next, progress.agent_id, approval.id, true)
  if (!label) return next
  // Number and label are both in the id, so a step that brings a new number or label doesn't take
  // the id of another.
  return addActivity(next, activityOf(key, 'step', at, { id: `activity:step:${key}:${step ?? ''}:${label}`, label }))
}

/** A step's label may come after its number. It may be a command with a secret in it. */
function stepsAfter(
  { step: current, steps }: ThreadAgent,
  { step, label: told }: Payload<'agent.progress'>,
  at: string | null,
) {
  // Secrets are removed here, before the label goes into the list of steps or back to the caller.
  // Callers must use the returned label, not the one in the event.
  const label = told && redactCredentials(told)
  // Any other number begins a new step, a smaller one too. Step 3 without a label adds a row with
  // null; step 3 again with "Run tests" fills that row in below.
  if (typeof step === 'number' && step !== current) {
    return { steps: [...steps, { n: step, label: label ?? null, at }], label }
  }
  const last = steps.at(-1)
  // The first label of a step stays. A further one for the same number is dropped, and the null
  // label tells the caller to add no activity.
  return label && last && !last.label ? { steps: steps.with(-1, { ...last, label }), label } : { steps, label: null }
}

export function agentCompleted(
  before: ThreadState,
  ended: Payload<'agent.completed'>,
  event: EngineEvent,
  at: string | null,
): ThreadState {
  const { state, key, agent } = ensureAgent(before, ended.agent_id, ended.agent_name)
  const itemId = ended.item?.id ?? event.item_id
  // An end is taken once. A completion that isn't `confirmed` was not made from this event, and
  // may still be replaced by it.
  if ((itemId && agent.seen.includes(itemId)) || agent.completed?.confirmed) return state

  const completed = completionOf(agent, ended)
  const dispatch = agent.dispatch ?? ended.dispatch ?? null
  // Here known values come first and the event only fills gaps. Status and completion are the
  // exception: they are taken from `completionOf`.
  const next = putAgent(state, {
    ...agent,
    name: agent.name ?? ended.agent_name ?? null,
    title: agent.title ?? ended.title ?? ended.dispatch?.title ?? null,
    runId: agent.runId ?? ended.run_id ?? null,
    profileId: agent.profileId ?? ended.profile_id ?? null,
    dispatch,
    requester: agent.requester ?? dispatch?.requester ?? authorOfTurn(state, event.turn_id),
    originTurnId: agent.originTurnId ?? event.turn_id ?? null,
    workerStatus: completed.workerStatus,
    completed,
    stopping: false,
    endedAt: at,
    lastAt: at,
    seen: rememberSeen(agent.seen, itemId),
  })
  const lastOutcome = { agentKey: key, at, seq: event.seq }
  // `tellEnd` reads the agent's run ids from the state, so it has to get the one in which the
  // agent was already put.
  return tellEnd({ ...ensureDispatchEntry(next, key), lastOutcome }, key, completed, at)
}

/**
 * An earlier completion gets here only unconfirmed; it lends its usage, and its limit kind if the
 * status is one of a limit. Who stopped the agent comes from the event, or else from the stop
 * noted on the agent.
 */
function completionOf(agent: ThreadAgent, ended: Payload<'agent.completed'>): AgentCompletion {
  const earlier = agent.completed
  const { worker_status: status, fix, setup_log: log } = ended
  return {
    limitKind: isLimitStatus(status) ? (ended.limit_kind ?? earlier?.limitKind ?? null) : null,
    workerStatus: status ?? null,
    continuable: ended.continuable ?? null,
    usage: ended.usage ?? earlier?.usage ?? null,
    stoppedBy: ended.stopped_by ?? agent.stoppingBy,
    reason: status === 'failed' ? failureReason(ended.item) : null,
    fix: fix ? { label: fix.label, where: fix.where ?? null } : null,
    setupLog: log ? { title: log.title ?? null, text: log.text } : null,
    confirmed: true,
  }
}

function failureReason(item: EngineItem | undefined): string | null {
  // The detail is tried before the summary. From "Setup failed: disk full" only "disk full" goes
  // on to `reasonIn`; the cut is at the first " failed: ", so later ones stay in the reason.
  const text = [item?.detail, item?.summary].find((text) => text?.includes(' failed: '))
  return text ? reasonIn(text.slice(text.indexOf(' failed: ') + ' failed: '.length)) : null
}

function tellEnd(
  state: ThreadState,
  key: string,
  { workerStatus, limitKind, stoppedBy }: AgentCompletion,
  at: string | null,
): ThreadState {
  if (workerStatus === 'completed') return addActivity(state, activityOf(key, 'ready', at))
  // Comes before the check for `failed`, so that an end by a limit reads as stopped and not as
  // blocked.
  if (workerStatus === 'budget_exhausted' || limitKind) return addActivity(state, activityOf(key, 'stopped', at))
  if (workerStatus === 'failed') return addActivity(state, activityOf(key, 'blocked', at))
  // Other ends, such as `interrupted` or one without a status, add nothing to the activities.
  if (workerStatus !== 'cancelled') return state
  const told = addActivity(state, activityOf(key, 'stopped', at, { actor: stoppedBy }))
  // All of a mission stop at once, and their cards say so.
  const { runId = null, parentRunId = null } = state.agents.get(key) ?? {}
  // Applies only when nobody is named: if the event or the agent says who stopped it, the notice
  // appears for a mission's agents too.
  if (!stoppedBy && (isMissionId(runId) || isMissionId(parentRunId))) return told
  return addNotice(told, {
    id: `notice:stopped:${key}`,
    key: stoppedBy ? 'notice.stopped_by' : 'notice.stopped',
    vars: stoppedBy ? { name: stoppedBy.name } : {},
    subject: key,
    at,
  })
}

/**
 * Doesn't ask whether the agent has completed: words that come after its end are still shown.
 */
export function agentSpoke(
  before: ThreadState,
  { agent_id, agent_name, text, item }: Payload<'agent.message'>,
  event: EngineEvent,
  at: string | null,
): ThreadState {
  const { state, key } = ensureAgent(before, agent_id, agent_name)
  // The item's id comes first, so the same message told again gets the same entry id. The event's
  // number serves only where there is no item.
  const id = `agent_message:${item?.id ?? event.item_id ?? event.seq}`
  return upsertEntry(state, { kind: 'agent_message', id, agentKey: key, text, at })
}
