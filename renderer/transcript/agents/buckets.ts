/** Agents at work, by what they work towards, and there by how much they need the person. */
import type { AgentState, PullRequestView } from '#renderer/foundation/thread/viewTypes.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { groupAgentsByInitiative } from '#renderer/transcript/cardRecords/initiatives.ts'

/**
 * The order matters twice: it is the order in which buckets are returned, and it decides who is
 * kept when a group is cut to its limit.
 */
const buckets = ['needs_you', 'running', 'in_review', 'up_next', 'ready'] as const
export type BucketKey = (typeof buckets)[number]

type Pull = Partial<Pick<PullRequestView, 'repo' | 'number' | 'url'>> & { state?: string | null }
interface Member {
  title: string
  started: boolean
  state: AgentState
  initiative?: string | null
  pr: Pull | null
}

/** The mark by which one knows how an agent is doing. */
export const stateOfAgent = {
  starting: 'running',
  running: 'running',
  stopping: 'running',
  needs_you: 'needs-you',
  can_continue: 'needs-you',
  ready: 'ready',
  blocked: 'blocked',
  stopped: 'resting',
  unconfirmed: 'resting',
} as const satisfies Record<AgentState, string>

/**
 * The first match wins, so what the agent itself is doing outranks its pull request. A running
 * agent with an open pull request is `running`, while a ready one with a draft is `in_review`. A
 * stopped agent without an open or draft pull request ends up in `ready`.
 */
function bucketOf({ state, pr }: Member): BucketKey {
  if (state === 'needs_you' || state === 'can_continue' || state === 'blocked') return 'needs_you'
  if (state === 'running' || state === 'stopping') return 'running'
  if (pr?.state === 'open' || pr?.state === 'draft') return 'in_review'
  return state === 'starting' || state === 'unconfirmed' ? 'up_next' : 'ready'
}

/**
 * `hiddenCount` above zero and `canCollapse` exclude each other, since an expanded group hides
 * nobody.
 */
export interface AgentBucketGroup<Agent> {
  initiative: string
  total: number
  hiddenCount: number
  canCollapse: boolean
  /** Only those with somebody to show. `total` counts the others too. */
  buckets: { key: BucketKey; labelKey: TextKey; items: Agent[]; total: number }[]
}

/**
 * The limit holds for a whole initiative, not for each bucket. With a limit of 5 and 2 agents in
 * `needs_you`, 4 in `running` and 1 in `ready`, both of the first and three of the second are
 * shown. `hiddenCount` is then 2, `running` has 3 items of a total of 4, and `ready` is left out.
 */
export function bucketAgentsByInitiative<Agent extends Member>(
  all: readonly Agent[],
  { limitPerGroup = 5, expandedGroups }: { limitPerGroup?: number; expandedGroups?: ReadonlySet<string> } = {},
): AgentBucketGroup<Agent>[] {
  // Zero or a negative limit counts as 1, so a group with agents still shows one.
  const limit = Math.max(1, limitPerGroup)
  return groupAgentsByInitiative(all).map(({ initiative, agents }) => {
    const isExpanded = expandedGroups?.has(initiative) ?? false
    const sorted = buckets.map((key) => ({ key, agents: agents.filter((agent) => bucketOf(agent) === key) }))
    // Flattening in bucket order before cutting is what keeps the most pressing agents; an end of
    // `undefined` cuts nothing.
    const visible = new Set(sorted.flatMap((bucket) => bucket.agents).slice(0, isExpanded ? undefined : limit))
    return {
      initiative,
      total: agents.length,
      hiddenCount: agents.length - visible.size,
      canCollapse: isExpanded && agents.length > limit,
      buckets: sorted.flatMap(({ key, agents }) => {
        const items = agents.filter((agent) => visible.has(agent))
        const labelKey = `vuzez.mode.bucket_${key}` as const
        return items.length > 0 ? [{ key, labelKey, items, total: agents.length }] : []
      }),
    }
  })
}

const pullWords = {
  merged: 'vuzez.mode.pr_merged',
  open: 'vuzez.mode.pr_open',
  draft: 'pulls.draft',
  closed: 'vuzez.mode.pr_closed',
  unknown: 'integrate.pr_created',
} as const satisfies Record<string, TextKey>

export function pullRequestBadge(pull: Pull | null | undefined) {
  if (!pull?.url || !pull.repo || pull.number == null) return null
  // Only own keys count, so a state such as `toString` isn't mistaken for a known one through the
  // prototype. Whatever isn't listed becomes `unknown`.
  const state = Object.hasOwn(pullWords, pull.state ?? '') ? (pull.state as keyof typeof pullWords) : 'unknown'
  return { repo: pull.repo, number: pull.number, url: pull.url, state, stateWordKey: pullWords[state] }
}
