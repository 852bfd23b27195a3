/**
 * Everything that pages show of a conversation, read off its state. A view is made once for each state, and whatever in
 * it says the same as in the view before is the very same object.
 */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { MemberRole } from '#renderer/foundation/wire/platform.ts'
import { agentView, parseTime, pullRequestView } from './agentView.ts'
import { agentKeyOf } from './agents.ts'
import { approvalView, autoReviewBlockViews } from './approvalView.ts'
import { toolEntryForCall } from './entries.ts'
import { keepFields, remembered } from './identity.ts'
import { overviewSections, personView } from './overview.ts'
import { canAnswer, isReviewOwner } from './permissions.ts'
import { pendingQuestion } from './questions.ts'
import { transcriptEntries } from './transcript.ts'
import type { AgentView, ApprovalView, NeedsYou, ThreadOutcome, ThreadState, ThreadView } from './types.ts'
import { endingToken, statusOf } from './viewStatus.ts'

/**
 * What the caller may know beyond the state. Without a name the default one in the current
 * language is used.
 */
export interface ThreadViewOptions {
  vuzezName?: string
  /** The person's own, in a shared conversation. */
  role?: MemberRole | null
}

/**
 * The options become a text and two booleans before `viewOf` is asked. The options object is new
 * with each call, so passing it on would keep equal calls from finding the view already made.
 */
export function threadView(state: ThreadState, { vuzezName, role }: ThreadViewOptions = {}): ThreadView {
  const answers = canAnswer(state, role)
  return viewOf(state, vuzezName ?? translate('vuzez.default_name'), answers, answers && isReviewOwner(state, role))
}

/**
 * Kept apart from the transcript because that changes with each streamed word, while most words
 * leave everything else as it was.
 */
type Surroundings = Omit<ThreadView, 'transcript'>

/** The last view of each conversation. Its people stay the same object for as long as nobody comes or goes. */
const latest = new WeakMap<ThreadState['people'], { surroundings: Surroundings; view: ThreadView }>()

const viewOf = remembered((state: ThreadState, vuzezName: string, answers: boolean, isOwner: boolean): ThreadView => {
  const before = latest.get(state.people)
  const blocks = autoReviewBlockViews(state, isOwner)
  // Parts that say the same are taken over from the earlier view, and if all do, the earlier
  // object itself comes back. The comparison by `===` below rests on that.
  const surroundings = keepFields(before?.surroundings, {
    ...surroundingsOf(state, vuzezName, answers),
    autoReview: { blocks, paused: state.autoReviewPaused, isOwner },
  })
  const transcript = transcriptEntries(state, answers, blocks)
  // Only when both halves are the old objects can the whole old view be returned. A new wrapper
  // around them would make every reader draw again.
  const isSame = surroundings === before?.surroundings && transcript === before.view.transcript
  const view = isSame ? before.view : { ...surroundings, transcript }
  latest.set(state.people, { surroundings, view })
  return view
})

/**
 * The order matters: agents and approvals first, the need from these, the status from the need,
 * and then what quotes the status.
 */
function surroundingsOf(state: ThreadState, vuzezName: string, answers: boolean): Omit<Surroundings, 'autoReview'> {
  const agents = [...state.agents.values()].map((agent) => agentView(agent, { canAnswer: answers }))
  // Only what a person still has to decide. Decided approvals and those under automatic review are
  // left out.
  const approvals = [...state.approvals.values()]
    .filter((approval) => approval.state === 'waiting' && !approval.auto)
    .map((approval) => approvalView(state, approval, answers))
  const people = [...state.people.values()].map((person) => personView(state, person))

  // An agent that works counts before one that is being stopped, whatever their order in the map.
  const working = agents.find((agent) => agent.state === 'running' || agent.state === 'starting')
  const busy = working ?? agents.find((agent) => agent.state === 'stopping')
  const last = agents.find(({ key }) => key === state.lastOutcome?.agentKey)
  // An agent's success doesn't speak for a turn that failed after it.
  const telling = last?.state === 'ready' && hasFailedSince(state) ? undefined : last
  const needsYou = needOf(state, answers, agents, approvals)
  const { vuzez, stats } = statusOf({ state, answers, needsYou, busy, last: telling })

  const { connection, queue } = state
  const isAway = connection.state === 'reconnecting' || connection.state === 'offline'
  // The set keeps the order of first adding, so the position of the agents depends on why they are
  // there. With `w1` running and an approval waiting it gives agents, approvals; with `w1` merely
  // finished it gives approvals, agents.
  const lead = new Set<'agents' | 'approvals'>()
  if (busy || agents.some((agent) => agent.state === 'needs_you')) lead.add('agents')
  if (approvals.length) lead.add('approvals')
  if (last) lead.add('agents')
  return {
    connection: { state: connection.state, word: isAway ? vuzez.caption : null, reason: connection.reason },
    vuzez,
    stats,
    needsYou,
    outcome: busy || state.activeTurnId ? null : outcomeOf(state, telling),
    row: { state: vuzez.state, mark: vuzez.mark, word: translate(`state.${vuzez.state}`) },
    agents,
    approvals,
    people,
    overview: {
      lead: [...lead],
      sections: overviewSections(state, vuzezName, agents, approvals, people),
    },
    queue: {
      count: queue.length,
      text: queue.length ? translate('queue.waiting', { count: queue.length }) : null,
      items: queue,
    },
    pullRequest: pullRequestView(state.pullRequest),
  }
}

/**
 * Compares by sequence, not by time. A turn that failed at 4 overrules an agent done at 3; one
 * that failed at 3 doesn't overrule an agent done at 5.
 */
const hasFailedSince = ({ ended, lastOutcome }: ThreadState) =>
  Boolean(ended?.failed && lastOutcome && ended.seq > lastOutcome.seq)

/** What waits for the person: first what the agent may not do alone, then agents that ask, then its questions. */
function needOf(
  state: ThreadState,
  answers: boolean,
  agents: readonly AgentView[],
  approvals: readonly ApprovalView[],
): NeedsYou | null {
  // Every need has all the ids, null where they don't apply, and `about` comes last to fill in its
  // own.
  const need = (what: string, about: Partial<NeedsYou>): NeedsYou => ({
    what,
    text: translate('state.with', { state: translate('state.needs_you'), what }),
    ...{ approvalId: null, agentKey: null, questionId: null, since: null },
    ...about,
  })
  if (!answers) return null

  const isStopping = (agentId: string | null) =>
    agents.some(({ key, state: word }) => word === 'stopping' && key === agentKeyOf(state, agentId))
  // An approval of an agent that is being stopped is passed over, as the answer would come to
  // nothing; the next one in order is looked at instead.
  const approval = approvals.find(({ agentKey }) => !isStopping(agentKey))
  if (approval) {
    const { id: approvalId, agentKey, toolCallId, needs } = approval
    return need(needs, { approvalId, agentKey, since: askedAt(state, approvalId, toolCallId) })
  }
  const question = pendingQuestion(state)
  const { questionId = null, agentId: askerId = null, gist } = question ?? {}
  const asks = { questionId, since: parseTime(question?.since), ...(gist && { question: gist }) }
  const waiting = agents.filter((agent) => agent.state === 'needs_you')
  // The agent that asked the pending question goes before others that wait, so the need can lead
  // to that question. If none matches, the first waiting agent is named without any question.
  const asker = waiting.find(({ agentId }) => agentId !== null && agentId === askerId)
  const agent = asker ?? waiting[0]
  if (agent) {
    const since = parseTime(state.agents.get(agent.key)?.lastAt)
    // The question's own time counts where it has one, otherwise the time the agent was last heard
    // of.
    const about = asker ? { ...asks, since: asks.since ?? since } : { since }
    return need(translate('needs.answer', { name: agent.title }), { agentKey: agent.key, ...about })
  }
  return question && need(translate('needs.answer_question'), asks)
}

/** An approval that was read with the whole conversation is as old as its call. */
function askedAt(state: ThreadState, approvalId: string, callId: string | null): number | null {
  const asked = state.approvals.get(approvalId)?.askedAt
  // The call is looked up only if the approval has no time itself. Without a matching tool entry
  // there is no time to give, and none is made up.
  const call = asked ? null : state.entries.get(toolEntryForCall(state, callId) ?? '')
  return parseTime(asked ?? (call?.kind === 'tool' ? call.item.started_at : null))
}

function outcomeOf(state: ThreadState, last: AgentView | undefined): ThreadOutcome | null {
  const { lastOutcome, ended } = state
  // `last` is already undefined where a later failed turn overruled the agent. In that case, and
  // when the agent was merely stopped, the ending of the turn below decides.
  if (lastOutcome && (last?.state === 'ready' || last?.state === 'blocked')) {
    const failed = last.state === 'blocked'
    return {
      kind: failed ? 'failed' : 'ready',
      token: endingToken(state),
      reason: failed ? last.reason : null,
      at: parseTime(lastOutcome.at),
      seq: lastOutcome.seq,
    }
  }
  if (!ended) return null
  const { turn: token, failed, reason, at, seq } = ended
  // Here the token is the id of the turn, and a reason is passed on only for a failure.
  return { kind: failed ? 'failed' : 'ready', token, reason: failed ? reason : null, at: parseTime(at), seq }
}
