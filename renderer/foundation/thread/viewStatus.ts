/** What the Vuzez shows of a conversation, and the conversation's status line. The first thing that applies counts. */
import { formatOrList } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { approversOf } from './approvalView.ts'
import { liveCaption, quiet, signalKind, turnSignal } from './turnSignal.ts'
import type { AgentView, NeedsYou, ThreadState, ThreadStats, VuzezState } from './types.ts'

export interface Facts {
  state: ThreadState
  /** The person may answer what is asked. */
  answers: boolean
  needsYou: NeedsYou | null
  /** An agent that works, else one that is being stopped. */
  busy: AgentView | undefined
  /** The agent that ended last, while no turn has begun since. */
  last: AgentView | undefined
}

type Status = Pick<VuzezState, 'state' | 'act' | 'mark' | 'caption'> &
  Partial<Pick<VuzezState, 'settles' | 'signal'>> & {
    /** Null for no status line; without it that says what the caption does. */
    line?: string | null
  }

/**
 * Null, undefined and an empty string all leave the bare state text.
 */
const withWhat = (state: string, what: string | null | undefined) =>
  what ? translate('state.with', { state, what }) : state

/**
 * The three sources are asked in order and the first that isn't null wins: connection and open
 * requests, then agents, then the conversation's own turn. The last one has an answer for every
 * case, so a status is always found. The line is split off first, because it belongs to the stats
 * and not to the Vuzez.
 */
export function statusOf(facts: Facts): { vuzez: VuzezState; stats: ThreadStats | null } {
  const { line, ...shown } = connectionStatus(facts) ?? agentStatus(facts) ?? turnStatus(facts)
  const { state, mark, caption } = shown
  // The defaults stand before the spread, so a status that brings its own signal or settles
  // replaces them. An offline status brings neither and keeps null and quiet.
  return {
    vuzez: { settles: null, signal: quiet, ...shown },
    stats: line === null ? null : { state, mark, text: line ?? caption },
  }
}

function connectionStatus({ state: { connection }, needsYou }: Facts): Status | null {
  if (connection.state === 'reconnecting' || connection.state === 'offline') {
    return { state: connection.state, act: 'still', mark: null, caption: translate(`state.${connection.state}`) }
  }
  if (connection.state === 'blocked') {
    const caption = withWhat(translate('state.disconnected'), connection.reason)
    return { state: 'blocked', act: 'hmm', mark: 'danger', caption }
  }
  // Every other connection state ends here. Without an open request this is null, which hands over
  // to agentStatus.
  return needsYou && { state: 'needs_you', act: 'needs', mark: 'lantern', caption: needsYou.text }
}

/** Names the end of an agent, so that it is shown once. */
export const endingToken = ({ lastOutcome }: ThreadState) => `agent:${lastOutcome?.agentKey}:${lastOutcome?.at ?? ''}`

/**
 * Null hands over to turnStatus. A busy agent hides one that has ended.
 */
function agentStatus({ state, busy, last, answers }: Facts): Status | null {
  const settles = { act: 'rest', caption: translate('state.resting') } as const
  if (busy?.state === 'stopping') {
    const caption = withWhat(translate('state.stopping'), busy.title)
    return { state: 'stopping', act: 'group', mark: null, caption }
  }
  if (busy) {
    const running = translate('state.running')
    // Someone who can't answer reads whom the agent waits for. Otherwise, or when nobody is named,
    // the current step counts, then the title. The caption keeps to the title, so only the status
    // line follows the steps.
    const what = (answers ? null : waitingFor(state, busy)) ?? busy.stepText ?? busy.title
    return {
      state: 'running',
      act: 'group',
      mark: 'live',
      caption: withWhat(running, busy.title),
      signal: turnSignal(state, 'delegating'),
      line: withWhat(running, what),
    }
  }
  // A turn under way hides how the last agent ended.
  if (!last || state.activeTurnId) return null
  const caption = withWhat(translate(`state.${last.state}`), last.reason ?? last.title)
  if (last.state === 'blocked') {
    const signal = { ...quiet, failed: { id: last.key, kind: 'delegating' } }
    return { state: 'blocked', act: 'hmm', mark: 'danger', caption, signal, line: last.caption }
  }
  if (last.state === 'ready') {
    // The token is built from the state's last outcome: key 'k1' at 5 gives 'agent:k1:5', and a
    // missing time leaves its end empty.
    const signal = { ...quiet, turn: endingToken(state) }
    return { state: 'ready', act: 'done', mark: 'ready', caption, settles, signal, line: null }
  }
  // An ended agent in a state not handled here says nothing, and the turn decides.
  if (last.state !== 'stopped') return null
  const { caption: a, usageText: b } = last
  // Only a stop with a reason gets a status line; the usage is added where it is known.
  const line = last.reason ? (b ? translate('common.pair', { a, b }) : a) : null
  return { state: 'stopped', act: 'rest', mark: null, caption, settles, line }
}

/** Who the person waits for, when others must answer the agent. */
function waitingFor(state: ThreadState, { waiting }: AgentView): string | null {
  // Approvers are looked up only while the agent waits for something. No names give null, not an
  // empty text, so that the caller's ?? goes on to the step.
  const names = waiting.length ? approversOf(state) : []
  return names.length ? translate('needs.waiting_for', { names: formatOrList(names) }) : null
}

function turnStatus({ state }: Facts): Status {
  const { activeTurnId, stoppingTurnId, ended } = state
  // Both ids must match: with 't2' active and 't1' stopping, the conversation counts as running.
  if (activeTurnId && stoppingTurnId === activeTurnId) {
    return { state: 'stopping', act: 'busy', mark: null, caption: translate('state.stopping') }
  }
  if (activeTurnId) {
    const caption = withWhat(translate('state.running'), liveCaption(state))
    return { state: 'running', act: 'busy', mark: 'live', caption, signal: turnSignal(state, signalKind(state)) }
  }
  const resting = translate('state.resting')
  // A failed turn looks like plain rest here; its signal isn't given the name of an ended turn.
  if (!ended || ended.failed) {
    return { state: 'resting', act: 'rest', mark: null, caption: resting, signal: turnSignal(state, null), line: null }
  }
  // A turn that ended well first shows as completed, then settles to resting. The signal carries
  // the turn's name, which tells one ending from another.
  return {
    state: 'resting',
    act: 'done',
    mark: null,
    caption: translate('fleet.run.completed'),
    settles: { act: 'rest', caption: resting },
    signal: { ...quiet, turn: ended.turn },
    line: null,
  }
}
