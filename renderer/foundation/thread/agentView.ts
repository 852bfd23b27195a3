/** An agent that the conversation started, as its card, its messages and its details show it. */
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { humanizeWords } from '#renderer/foundation/texts/names.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import type { AgentDispatch, AgentUsage, FileChange } from '#core/engine/agentRuns.ts'
import { isMissionId } from '#core/engine/fleet.ts'
import { pullRequestLink } from '#renderer/foundation/wire/links.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { remembered } from './identity.ts'
import type {
  AgentCompletion,
  AgentState,
  AgentView,
  ChangesSummary,
  PullRequestView,
  ThreadAgent,
  ThreadState,
  VuzezMark,
} from './types.ts'

/** Milliseconds since the epoch. */
export function parseTime(text: string | null | undefined): number | null {
  // An absent text is parsed as an empty one, which is no date, so it ends in the same null as an
  // unreadable one.
  const time = Date.parse(text ?? '')
  return Number.isNaN(time) ? null : time
}

/** Those who may answer an agent and those who may not see it in other states. A page asks for both. */
const forWatchers = remembered((agent: ThreadAgent) => buildAgentView(agent, false))
/**
 * Views are kept by agent, so an agent has to be replaced when it changes, as putAgent does. One
 * altered in place would go on showing its former view.
 */
const forAnswerers = remembered((agent: ThreadAgent) => buildAgentView(agent, true))

export const agentView = (agent: ThreadAgent, { canAnswer = true } = {}): AgentView =>
  canAnswer ? forAnswerers(agent) : forWatchers(agent)

export function agentViewByKey({ agents }: ThreadState, key: string, canAnswer = true): AgentView | null {
  const agent = agents.get(key)
  return agent ? agentView(agent, { canAnswer }) : null
}

const marks: Partial<Record<AgentState, VuzezMark>> = {
  running: 'live',
  needs_you: 'lantern',
  ready: 'ready',
  blocked: 'danger',
}

/**
 * Gathers all that is shown of one agent. The state is settled first, because the word, the mark,
 * the caption and the result follow from it.
 */
function buildAgentView(agent: ThreadAgent, canAnswer: boolean): AgentView {
  const { dispatch, completed, agentId } = agent
  // `||` and not `??`, so an empty title falls through to the next name as well.
  const title = agent.title || dispatch?.title || agent.name || agentId || ''
  const cloud = Boolean(dispatch?.environment || dispatch?.cloud)
  const { state, reason } = agentState(agent, canAnswer)
  // The key is put together from the state, so a new AgentState needs a text of its own under
  // `state.`.
  const word = translate(`state.${state}`)
  const changes = dispatch?.changes ?? []
  const pr = pullRequestView(dispatch?.pr)
  const steps = stepsOf(agent)
  // The agent's id stands in for a missing run id only once it has spawned. Stopping is offered
  // while there is no completion, no stop under way and some id to name it by. `result` belongs to
  // "ready" alone, so a failed agent's changes appear in `changes` but not as a result.
  return {
    execution: agent.execution,
    key: agent.key,
    agentId,
    runId: agent.runId ?? (agent.spawned ? agentId : null),
    parentRunId: agent.parentRunId,
    follows: agent.follows,
    spawnDepth: agent.spawnDepth ?? 0,
    profileId: agent.profileId,
    fleetRole: agent.fleetRole,
    title,
    model: agent.model,
    heading: cloud ? translate('agent.cloud_title', { title }) : translate('agent.title', { title }),
    cloud,
    state,
    word,
    mark: marks[state] ?? null,
    reason,
    caption: reason ? translate('state.with', { state: word, what: reason }) : word,
    startedFrom: originOf(agent),
    step: agent.step,
    stepText: steps.at(-1)?.text ?? null,
    steps,
    startedAt: parseTime(agent.startedAt),
    endedAt: parseTime(agent.endedAt),
    usage: completed?.usage ?? null,
    usageText: usageText(completed?.usage),
    canStop: !completed && !agent.stopping && Boolean(agent.runId || agentId),
    environment: dispatch?.environment ?? null,
    branch: dispatch?.branch ?? null,
    issue: dispatch?.issue ? { title: dispatch.issue.title ?? null, url: dispatch.issue.url ?? null } : null,
    pr,
    changes,
    result: state === 'ready' ? resultOf(changes, pr) : null,
    fix: completed?.fix ?? null,
    setupLog: setupLogOf(completed),
    stoppedBy: completed?.stoppedBy?.name ?? null,
    started: agent.spawned,
    waiting: agent.waiting,
  }
}

/**
 * The order decides: an ending beats a stop under way, and that beats a start, so an agent stopped
 * before it spawned reads as "stopping".
 */
export function agentState(
  { completed, stopping, spawned, waiting, workerStatus }: ThreadAgent,
  canAnswer: boolean,
): { state: AgentState; reason: string | null } {
  if (completed) return endingOf(completed)
  if (stopping) return { state: 'stopping', reason: null }
  if (!spawned) return { state: 'starting', reason: null }
  // Either sign is enough: a question this page knows of, or the status that the Engine reports.
  const waits = waiting.length > 0 || workerStatus === 'waiting_for_user'
  // Whoever may not answer sees the agent as running, since nothing is wanted from them.
  return { state: waits && canAnswer ? 'needs_you' : 'running', reason: null }
}

const limits = { step: 'agent.step_limit', wall_time: 'agent.time_limit', other: 'agent.run_limit' } as const

function endingOf({ workerStatus, limitKind, continuable, reason }: AgentCompletion) {
  const ended = (state: AgentState, reason: string | null = null) => ({ state, reason })
  // This has to come before the look at "failed": a run that failed with the kind "wall_time" is
  // stopped by its time limit, not blocked. The limit's text then replaces any reason in the
  // completion.
  if (workerStatus === 'budget_exhausted' || limitKind) return ended('stopped', translate(limits[limitKind ?? 'other']))
  if (workerStatus === 'completed') return ended('ready')
  if (workerStatus === 'failed') return ended('blocked', reason ?? translate('agent.blocked_failed'))
  if (workerStatus === 'cancelled') return ended('stopped')
  // Null means that nobody has said, and counts as able to continue; only a plain false rules it
  // out.
  if (workerStatus === 'interrupted') return ended(continuable === false ? 'stopped' : 'can_continue')
  // A status that isn't known here lands in "unconfirmed" and isn't taken for success or failure.
  return ended('unconfirmed')
}

/** "Started from Release notes · asked by Ann" */
function originOf({ profileId, dispatch, requester }: ThreadAgent): string | null {
  // The requester in the dispatch goes before the agent's own, which may have been filled from the
  // author of the turn.
  const name = (dispatch?.requester ?? requester)?.name
  const profile = profileId && humanizeWords(profileId)
  if (profile && name) return translate('agent.started_from_asked_by', { profile, name })
  if (profile) return translate('agent.started_from', { profile })
  return name ? translate('agent.asked_by', { name }) : null
}

/**
 * A step tells only when it began, so its end is the beginning of the next one, and for the last
 * step the end of the agent.
 */
function stepsOf({ steps, completed, endedAt }: ThreadAgent): AgentView['steps'] {
  return steps.map(({ n, label, at }, place) => {
    const next = steps[place + 1]
    // Only the last step can be running, and only until there is a completion.
    const running = !next && !completed
    const start = parseTime(at)
    // A last step without a completion gets no end, even if `endedAt` is set.
    const end = parseTime(next ? next.at : completed ? endedAt : null)
    // Times that run backwards give 0, not a negative duration. If either time can't be read,
    // there is none.
    return {
      text: label ? stepLabel(label, running) : translate('agent.step', { n }),
      state: running ? 'running' : 'done',
      durationMs: start === null || end === null ? null : Math.max(0, end - start),
    }
  })
}

/** Steps that many agents take. They name them by these ids, or in these very words. */
const knownSteps: [id: string, words: string, done: TextKey, running: TextKey][] = [
  ['cloned', 'cloned', 'step.cloned', 'step.cloning'],
  ['set_up', 'set up', 'step.set_up', 'step.setting_up'],
  ['reproduced_failure', 'reproduced the failure', 'step.reproduced_failure', 'step.reproducing_failure'],
  ['made_fix', 'made the fix', 'step.made_fix', 'step.making_fix'],
  ['opened_draft_pr', 'opened a draft pr', 'step.opened_draft_pr', 'step.opening_draft_pr'],
]

export function stepLabel(label: string, running: boolean): string {
  const said = label.trim().toLowerCase()
  // The id has to match exactly, whereas the words match without regard to capitals and outer
  // spaces: " Cloned " is found, "Made_Fix" isn't. With no match both texts are undefined, and the
  // label is returned untouched.
  const [, , done, doing] = knownSteps.find(([id, words]) => label === id || said === words) ?? []
  return done && doing ? translate(running ? doing : done) : label
}

/** "1,200 total tokens · $0.34" */
export function usageText(usage: AgentUsage | null | undefined): string | null {
  // A cost of 0 is left out like a missing one, so free use shows its tokens only.
  return pair(tokensText(usage), usage?.cost_microusd ? costText(usage.cost_microusd) : null)
}

const pair = (a: string | null, b: string | null) => (a && b ? translate('common.pair', { a, b }) : a || b)

function tokensText(usage: AgentUsage | null | undefined): string | null {
  const { input_tokens: sent = null, output_tokens: received = null, total_tokens } = usage ?? {}
  // A total that was reported wins over the sum, which needs both counts: 1000 sent and 200
  // received make 1200.
  const total = total_tokens ?? (sent !== null && received !== null ? sent + received : null)
  if (total !== null) return translatePlural('usage.total_tokens', total)
  // At most one of the two is known from here on. `??` keeps a zero, so 0 sent tokens are still
  // told.
  const known = sent ?? received
  if (known === null) return null
  const way = sent === null ? translate('work.tokens_received') : translate('work.tokens_sent')
  return pair(way, translatePlural('usage.tokens', known))
}

/** Of an amount in millionths of a dollar. */
export function costText(amount: number): string {
  const dollars = amount / 1_000_000
  // 4000 gives 0.004 and thus "<$0.01", where two decimals would say "$0.00"; 10,000 is the first
  // amount to read "$0.01".
  return dollars < 0.01 ? '<$0.01' : `$${dollars.toFixed(2)}`
}

/** "3 files changed · +12 −4". Lines only where every file tells them. */
export function changesSummary(files: readonly FileChange[]): ChangesSummary | null {
  if (!files.length) return null
  // Once a count is missing the sum turns null and stays so: counts of 1, none and 2 give null,
  // not 3.
  const sum = (counts: (number | null | undefined)[]) =>
    counts.reduce<number | null>((sum, count) => (sum === null || typeof count !== 'number' ? null : sum + count), 0)
  const added = sum(files.map((file) => file.added))
  const removed = sum(files.map((file) => file.removed))
  const lines =
    added !== null && removed !== null
      ? translate('changes.lines', { added: formatNumber(added), removed: formatNumber(removed) })
      : null
  return {
    files,
    count: files.length,
    added,
    removed,
    text: pair(translatePlural('changes.files', files.length), lines)!,
  }
}

export function pullRequestView(pull: AgentDispatch['pr']): PullRequestView | null {
  if (!pull) return null
  const link = pullRequestLink(pull.url)
  // What the record says goes before what its address tells, which only fills in the repository
  // and the number. `draft` has three values: true is "draft", false is "open", and unknown gives
  // no state.
  return {
    repo: pull.repository ?? link?.repository ?? null,
    number: pull.number ?? link?.number ?? null,
    title: pull.title ?? null,
    url: pull.url ?? null,
    state: pull.draft ? 'draft' : pull.draft === false ? 'open' : null,
    headSha: pull.head_sha ?? null,
  }
}

/**
 * Called only for an agent that is ready. The button to review needs at least one changed file,
 * and the link needs an address.
 */
function resultOf(changes: readonly FileChange[], pr: PullRequestView | null): AgentView['result'] {
  const label = translate('action.review_changes')
  return {
    changed: changesSummary(changes),
    passed: null,
    pr: pr?.url ? { title: pr.title, url: pr.url } : null,
    primary: changes.length ? { action: 'review_changes', label } : null,
  }
}

function setupLogOf(completed: AgentCompletion | null): AgentView['setupLog'] {
  if (!completed?.setupLog) return null
  const label = translate('agent.setup_log')
  return { label, title: completed.setupLog.title || label, text: completed.setupLog.text }
}

/** How many are in such a state, without the missions that they belong to: those do nothing by themselves. */
export const countAgents = (agents: readonly AgentView[], isSo: (state: AgentState) => boolean): number =>
  agents.reduce((count, { runId, state }) => count + (isSo(state) && !isMissionId(runId) ? 1 : 0), 0)

/** Without those who have failed at a part that somebody has begun again since. */
export function withoutFormerTries(agents: readonly AgentView[]): readonly AgentView[] {
  // `follows` holds the id of the agent whose part was taken up again; those that follow nobody
  // add nothing to the set.
  const followed = new Set(agents.flatMap(({ follows }) => follows ?? []))
  // If w2 follows w1, a blocked w1 disappears, but one that is ready stays, as its work still
  // counts. An agent without an id can't have been followed.
  return agents.filter(({ agentId, state }) => state === 'ready' || agentId === null || !followed.has(agentId))
}

/** Those who do the work, each with the name of its mission. */
export function agentsAtWork(all: readonly AgentView[]): (AgentView & { initiative: string | null })[] {
  const agents = withoutFormerTries(all)
  // Built after former tries are gone, so a mission that was begun again gives its name to nobody.
  const missions = new Map(agents.filter(({ runId }) => isMissionId(runId)).map(({ runId, title }) => [runId, title]))
  // Missions themselves drop out. The others find theirs by `parentRunId`, and get null if it
  // isn't in this list.
  return agents
    .filter(({ runId }) => !missions.has(runId))
    .map((agent) => ({ ...agent, initiative: missions.get(agent.parentRunId) ?? null }))
}

/** How long it has worked, or worked; null before it began. */
export const agentElapsedMs = ({ startedAt, endedAt }: Pick<AgentView, 'startedAt' | 'endedAt'>, now: number) =>
  startedAt === null ? null : Math.max(0, (endedAt ?? now) - startedAt)
