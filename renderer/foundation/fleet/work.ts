/** All work of a folder as one list: conversations, agents, missions, and what waits for the person's yes. */
import type { AgentRun } from '#core/engine/agentRuns.ts'
import type { ListedApproval } from '#core/engine/asks.ts'
import { isRecord } from '#core/records/open.ts'
import { filterWorkerRows, sortWorkerRows, type WorkerFilter } from '#renderer/foundation/state/workers/boards.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { approvalHeading } from '#renderer/foundation/thread/approvalView.ts'
import { attentionRank } from '#renderer/foundation/thread/attention.ts'
import { summarizeRuntimeAccess } from '#renderer/foundation/thread/runtimeAccess.ts'
import type { RuntimeAccess } from '#renderer/foundation/thread/types.ts'
import { getLocale, translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { type FleetRunSummary, isFleetRunActive } from './runs.ts'

/** An agent that a conversation has started. */
export interface SubagentRun {
  id: string
  /**
   * Null for a blank id as well; such an agent can't be matched to a conversation's row.
   */
  ownerSessionId: string | null
  title: string
  summary: string | null
  status: string
  hasPendingRequest: boolean
  /** An approval has the same id in the list of all. */
  pendingId: string | null
  /** ISO 8601; empty where nobody knows. */
  updatedAt: string
  /** The mission that it is, or works for. */
  missionId: string | null
  model: string | null
  role: string | null
  execution: RuntimeAccess
}

/**
 * Blank text counts as none, so that the `??` chains built on this go on to their next choice.
 */
const textOf = (text: string | null | undefined) => text?.trim() || null
/**
 * A time of 0 counts as unknown, like a missing one. The empty text sorts as older than any date.
 */
const timeOf = (ms: number | null | undefined) => (ms ? new Date(ms).toISOString() : '')

/**
 * Turns the Engine's record into what the board needs. Titles are tried in order, skipping blank
 * ones, down to the id. An agent without a parent run gets its own id as `missionId`, and
 * `ownAgents` relies on that to know it as standing for itself. A pending request counts even when
 * it has no readable id; then only `pendingId` is null, and no approval can be matched to it.
 */
export function subagentRunOf(run: AgentRun): SubagentRun {
  const { spec, dispatch, pending_request: asked } = run
  const id = textOf(spec.run_id) ?? spec.worker_id
  const titles = [dispatch?.title, run.title, spec.session_name, run.fleet_role]
  return {
    ...{ id, ownerSessionId: textOf(run.owner_session_id), status: textOf(run.status) ?? 'unknown' },
    title: titles.map(textOf).find(Boolean) ?? id,
    summary: textOf(spec.objective),
    hasPendingRequest: (asked ?? null) !== null,
    pendingId: isRecord(asked) && typeof asked.id === 'string' ? asked.id : null,
    updatedAt: timeOf(run.updated_at_ms ?? run.completed_at_ms ?? run.created_at_ms),
    missionId: textOf(spec.parent_run_id) ?? id,
    ...{ model: textOf(spec.model), role: textOf(run.fleet_role), execution: summarizeRuntimeAccess(spec) },
  }
}

/** A mission and its workers are one thing, also where only the agents of another folder tell of it. */
export function ownAgents(
  agentRuns: readonly SubagentRun[],
  fleetRuns: readonly Pick<FleetRunSummary, 'id'>[],
): SubagentRun[] {
  // An agent is dropped when its mission is listed, or when its parent is itself among the agents.
  // With missions m and n, and agents x, w (of m), y and v (of y), x and y remain. A worker whose
  // parent is in neither list stays, or nothing would show it.
  const missions = new Set(fleetRuns.map(({ id }) => id))
  const agents = new Set(agentRuns.map(({ id }) => id))
  return agentRuns.filter(
    ({ id, missionId }) => !missions.has(missionId ?? '') && (missionId === id || !agents.has(missionId ?? '')),
  )
}

/**
 * Missions that ask the person something that nothing else on the page shows: the Vuzez's own conversation has no row there,
 * and workers are a part of their mission.
 */
export function callingMissions({
  sessions,
  agentRuns,
  approvals,
}: Pick<WorkBoardSources, 'sessions' | 'agentRuns' | 'approvals'>): ReadonlySet<string> {
  // These are the two other places where a question can be seen: the row of the owning
  // conversation, and an approval with the same id. Either one is enough to keep the mission from
  // calling.
  const rows = new Set(sessions.map(({ id }) => id))
  const asked = new Set(approvals.map((one) => one.approval_id))
  const calling = agentRuns.filter(
    (run) => run.hasPendingRequest && !rows.has(run.ownerSessionId ?? '') && !asked.has(run.pendingId ?? ''),
  )
  // An agent without a parent gives its own id here, so its own row is the one that calls.
  return new Set(calling.flatMap(({ missionId }) => missionId ?? []))
}

/**
 * An approval without an outcome counts as pending. `buildWorkBoardItems` doesn't sift its
 * approvals this way; it puts all it is given under 'needs_you'.
 */
export const pendingApprovals = (all: readonly ListedApproval[]): ListedApproval[] =>
  all.filter(({ outcome }) => !outcome || outcome === 'pending')

/** The conversation in which it is answered: the one that shows it, or of a search the one that wants it. */
export const approvalSessionFor = (approval: ListedApproval, owners: ReadonlyMap<string, string>): string | null =>
  owners.get(approval.approval_id) ??
  (approval.approval_kind === 'third_party_search' ? textOf(approval.thread_id) : null)

// Groups -----------------------------------------------------------------------------------------------------------------

/** As the groups stand on the page. */
export const WORK_BOARD_GROUPS = ['needs_you', 'working', 'ready', 'failed', 'idle'] as const
export type WorkBoardGroup = (typeof WORK_BOARD_GROUPS)[number]

/** The mark by which one knows it. */
export const stateOfGroup = {
  needs_you: 'needs-you',
  working: 'running',
  ready: 'ready',
  failed: 'blocked',
  idle: 'resting',
} as const satisfies Record<WorkBoardGroup, string>

/** In one list, what has failed comes before what is ready. */
const groupRanks: Record<WorkBoardGroup, number> = { needs_you: 0, working: 1, failed: 2, ready: 3, idle: 4 }

/**
 * 'blocked' is asked first, so a blocked conversation counts as failed even when it needs the
 * person too. States not named here are idle.
 */
export function sessionGroup({ state, needsYou }: Pick<WorkerRow, 'state' | 'needsYou'>): WorkBoardGroup {
  if (state === 'blocked') return 'failed'
  if (needsYou) return 'needs_you'
  if (state === 'running' || state === 'stopping' || state === 'reconnecting') return 'working'
  return state === 'ready' ? 'ready' : 'idle'
}

type Standing = readonly [group: WorkBoardGroup, word: TextKey]

/**
 * Shared by agents with a pending request and by missions that call, so both read the same.
 */
const needsPerson: Standing = ['needs_you', 'VuzezStateWaiting']
/**
 * Group and word stand together, so that an agent's place and its label can't disagree. A status
 * missing here is shown as idle by `standingOf`.
 */
const agentStandings: Readonly<Record<string, Standing>> = {
  needs_you: ['needs_you', 'state.needs_you'],
  waiting_approval: ['needs_you', 'state.needs_you'],
  waiting_for_user: needsPerson,
  running: ['working', 'state.running'],
  pending: ['working', 'state.running'],
  queued: ['working', 'state.running'],
  starting: ['working', 'state.running'],
  stopping: ['working', 'state.stopping'],
  running_tool: ['working', 'workers.running_tool'],
  model_wait: ['working', 'workers.waiting_on_model'],
  failed: ['failed', 'state.blocked'],
  error: ['failed', 'state.blocked'],
  budget_exhausted: ['failed', 'state.blocked'],
  timed_out: ['failed', 'state.blocked'],
  completed: ['ready', 'state.ready'],
  ready: ['ready', 'state.ready'],
  succeeded: ['ready', 'state.ready'],
  interrupted: ['idle', 'workers.interrupted'],
  cancelled: ['idle', 'state.stopped'],
  stopped: ['idle', 'state.stopped'],
}
/**
 * Words alone; the group of a mission comes from `fleetRunGroup`. A new status may need a change
 * in both: 'paused' has a word of its own here, yet falls to idle there.
 */
const runWords: Readonly<Record<string, TextKey>> = {
  completed: 'work.status.finished',
  ready: 'work.status.finished',
  failed: 'fleet.run.failed',
  running: 'fleet.run.running',
  pending: 'fleet.run.pending',
  queued: 'fleet.run.pending',
  paused: 'fleet.run.paused',
  cancelled: 'fleet.run.cancelled',
}

/**
 * A pending request outweighs the status: an agent that is 'running' and asks something is in
 * 'needs_you', not in 'working'.
 */
const standingOf = ({ status, hasPendingRequest }: Pick<SubagentRun, 'status' | 'hasPendingRequest'>): Standing =>
  hasPendingRequest ? needsPerson : (agentStandings[status] ?? ['idle', 'state.idle'])

export const subagentGroup = (run: SubagentRun): WorkBoardGroup => standingOf(run)[0]
export const subagentStateWord = (run: Pick<SubagentRun, 'status' | 'hasPendingRequest'>) =>
  translate(standingOf(run)[1])

/**
 * 'pending' and 'queued' count as working along with 'running', as `isFleetRunActive` has it. What
 * is neither active, failed nor finished, such as 'paused' or 'cancelled', is idle.
 */
export function fleetRunGroup(run: Pick<FleetRunSummary, 'status'>): WorkBoardGroup {
  if (isFleetRunActive(run)) return 'working'
  if (run.status === 'failed') return 'failed'
  return run.status === 'completed' || run.status === 'ready' ? 'ready' : 'idle'
}
export const fleetRunStateWord = (status: string) => translate(runWords[status] ?? 'state.idle')

/**
 * A status that isn't a key here, such as 'all', lets every group through.
 */
const passes: Readonly<Record<string, readonly WorkBoardGroup[]>> = {
  attention: ['needs_you', 'failed'],
  running: ['working'],
  ready: ['ready'],
}
export const matchesStatusFilter = (group: WorkBoardGroup, status = 'all'): boolean =>
  passes[status]?.includes(group) ?? true

// The list ---------------------------------------------------------------------------------------------------------------

type Source =
  | { kind: 'approval'; approval: ListedApproval }
  | { kind: 'session'; workRow: WorkerRow }
  | { kind: 'subagent'; agentRun: SubagentRun }
  | { kind: 'fleet'; fleetRun: FleetRunSummary }

/**
 * The id starts with the kind, as in `session:a` or `fleet:m`, so that equal ids of different
 * kinds don't clash. Changing a prefix would lose the pins kept under it.
 */
export type WorkBoardItem = Source & {
  /** Pins are kept by it. */
  id: string
  group: WorkBoardGroup
  title: string
  subtitle: string | null
  stateWord: string
  updatedAt: string
  pinned: boolean
  /**
   * May name a conversation that has no row among the sessions; then `repository` and
   * `environment` are null.
   */
  sessionId: string | null
  repository: string | null
  environment: string | null
}

export interface WorkBoardSources {
  sessions: readonly WorkerRow[]
  agentRuns: readonly SubagentRun[]
  fleetRuns: readonly FleetRunSummary[]
  approvals: readonly ListedApproval[]
  filters: WorkerFilter
  /** One of `WORKER_SORTS`. */
  sort: string
  pinnedIds: ReadonlySet<string>
}

/**
 * Conversations are filtered and sorted by the workers' own rules, the others are made by
 * `otherItems`, and then all are ordered together. The sources aren't changed.
 */
export function buildWorkBoardItems(sources: WorkBoardSources): WorkBoardItem[] {
  const { sessions, filters, sort, pinnedIds } = sources
  // What belongs to no repository, environment or agent shows only where none is chosen.
  const { repository = 'all', agent = 'all', environment, status } = filters
  // Agents, missions and approvals vanish together under such a filter, even where the
  // conversation they belong to would pass it.
  const showsOthers = repository === 'all' && agent === 'all' && environment !== 'cloud'
  const others = showsOthers ? otherItems(sources) : { approvals: [], runs: [] }
  const items: Unpinned[] = [
    ...others.approvals,
    ...sortWorkerRows(filterWorkerRows(sessions, filters), sort).map(sessionItem),
    ...others.runs,
  ]
  // Conversations skip the status check because `filterWorkerRows` has already been given the same
  // filters. For the rest it comes before the pins are looked at, so a pinned mission that doesn't
  // match is left out. Pinned items then come first, and the chosen sort decides within each half.
  // Equal items keep their earlier order, because the sort is stable.
  return items
    .filter(({ kind, group }) => kind === 'session' || matchesStatusFilter(group, status))
    .map((item) => ({ ...item, pinned: pinnedIds.has(item.id) }))
    .sort((a, b) => Number(b.pinned) - Number(a.pinned) || compare(a, b, sort))
}

/**
 * The conditional type applies `Omit` to each kind by itself. Used on the union directly, `Omit`
 * would keep only the fields that all kinds share and lose `approval`, `workRow`, `agentRun` and
 * `fleetRun`.
 */
type Unpinned = WorkBoardItem extends infer Item ? (Item extends unknown ? Omit<Item, 'pinned'> : never) : never

const sessionItem = (row: WorkerRow): Unpinned => ({
  ...{ id: `session:${row.id}`, kind: 'session', workRow: row, group: sessionGroup(row) },
  ...{ title: row.title, subtitle: row.needs, stateWord: row.word, updatedAt: row.updatedAt },
  ...{ sessionId: row.id, repository: row.repository, environment: row.environment },
})

function otherItems({ sessions, agentRuns, fleetRuns, approvals }: WorkBoardSources) {
  // Worked out from all agents, before `ownAgents` drops the workers of listed missions; their
  // questions would otherwise be lost along with their rows.
  const calling = callingMissions({ sessions, agentRuns, approvals })
  // A call replaces both group and word, whatever the status is: a paused mission whose worker
  // asks something moves from idle to 'needs_you'.
  const standing = (id: string, group: WorkBoardGroup, stateWord: string) =>
    calling.has(id) ? { group: needsPerson[0], stateWord: translate(needsPerson[1]) } : { group, stateWord }
  const rows = new Map(sessions.map((row) => [row.id, row]))
  // The conversation's id is kept even when it has no row here, so the item still tells where it
  // belongs.
  const placeOf = (sessionId: string | null) => {
    const row = rows.get(sessionId ?? '')
    return { sessionId, repository: row?.repository ?? null, environment: row?.environment ?? null }
  }
  const titleOf = (sessionId: string | null) => rows.get(sessionId ?? '')?.title ?? null
  return {
    approvals: approvals.map((approval): Unpinned => {
      const sessionId = textOf(approval.thread_id)
      // The first that says something: the summary, the target, or the title of the conversation.
      const subtitle = textOf(approval.summary) ?? textOf(approval.target) ?? titleOf(sessionId)
      return {
        ...{ id: `approval:${approval.approval_id}`, kind: 'approval', approval, group: 'needs_you' },
        title: approvalHeading(approval.tool_name),
        ...{ subtitle, stateWord: translate('approval.needs'), updatedAt: approval.asked_at ?? '' },
        ...placeOf(sessionId),
      }
    }),
    runs: [
      ...ownAgents(agentRuns, fleetRuns).map(
        (run): Unpinned => ({
          ...{ id: `agent:${run.id}`, kind: 'subagent', agentRun: run, title: run.title },
          ...standing(run.id, subagentGroup(run), subagentStateWord(run)),
          subtitle: run.summary ?? titleOf(run.ownerSessionId),
          ...{ updatedAt: run.updatedAt, ...placeOf(run.ownerSessionId) },
        }),
      ),
      ...fleetRuns.map(
        (run): Unpinned => ({
          ...{ id: `fleet:${run.id}`, kind: 'fleet', fleetRun: run, title: run.name },
          ...standing(run.id, fleetRunGroup(run), fleetRunStateWord(run.status)),
          subtitle: translatePlural('work.fleet_progress', run.workers, { done: run.tasksDone, tasks: run.tasks }),
          updatedAt: run.updatedAt ?? '',
          ...placeOf(run.coordinatorThreadId),
        }),
      ),
    ],
  }
}

function compare(a: WorkBoardItem, b: WorkBoardItem, sort: string): number {
  const byName = (one: string, other: string) => one.localeCompare(other, getLocale())
  const byTitle = byName(a.title, b.title)
  // Newest first. The times are compared as text, which works for ISO 8601 in one format and puts
  // the empty, unknown ones last.
  const byAge = a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0
  switch (sort) {
    case 'name':
      return byTitle || byAge
    case 'recent':
      return byAge || byTitle
    case 'repository':
      // Items without a repository go last. Where both lack one the difference is 0, and age
      // decides.
      if (a.repository === null || b.repository === null) {
        return Number(a.repository === null) - Number(b.repository === null) || byAge
      }
      return byName(a.repository, b.repository) || byAge
    default: {
      // States can be ranked only between two conversations, as the other kinds have no `workRow`;
      // for other pairs this step counts 0, and age and title settle it.
      const bothRows = a.kind === 'session' && b.kind === 'session'
      const byState = bothRows ? attentionRank(a.workRow.state) - attentionRank(b.workRow.state) : 0
      return groupRanks[a.group] - groupRanks[b.group] || byState || byAge || byTitle
    }
  }
}

/**
 * Each group gets a list, empty where nothing is in it, in the order of `WORK_BOARD_GROUPS`.
 * Within a group the items keep the order they came in, so they should be sorted beforehand.
 */
export const groupWorkBoardItems = (items: readonly WorkBoardItem[]): Record<WorkBoardGroup, WorkBoardItem[]> =>
  Object.fromEntries(WORK_BOARD_GROUPS.map((group) => [group, items.filter((item) => item.group === group)])) as Record<
    WorkBoardGroup,
    WorkBoardItem[]
  >
