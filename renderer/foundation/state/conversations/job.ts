/** A conversation as the Vuzez sees it, short enough for the board on which all windows meet. */
import type { VuzezJob } from '#core/vuzez/job.ts'
import { LIVE_AGENT_STATES } from '#renderer/foundation/persona/look.ts'
import { countAgents } from '#renderer/foundation/thread/agentView.ts'
import type { ThreadState, ThreadView, VuzezAct, VuzezStateName } from '#renderer/foundation/thread/types.ts'

/** The start of a text, without half a character at its end. */
const cut = (text: string, most: number) => text.slice(0, most).replace(/[\ud800-\udbff]$/, '')
const cutOrNone = (text: string | null, most: number) => (text ? cut(text, most) : null)

export interface JobFacts {
  id: string
  state: ThreadState
  view: ThreadView
  title: string
  home: boolean
  live: boolean
  /** The last ending came while the page was there. */
  isNews: boolean
}

export function vuzezJob({ id, state, view, title, home, live, isNews }: JobFacts): VuzezJob {
  const { needsYou, vuzez, outcome, agents } = view
  const { signal } = vuzez
  const word = state.connection.state
  const isAway = word === 'reconnecting' || word === 'offline'
  const seq = wholeSeq(state.engineSeq)
  return {
    id,
    cloud: state.conversationId !== null,
    home,
    title: cut(title, 200),
    folder: state.conversationId === null ? cutOrNone(state.workspace, 4096) : null,
    ...(isAway ? whileAway(state, needsYou !== null) : { state: stateOf(vuzez.state), act: vuzez.act }),
    kind: signal.kind === null ? null : cut(signal.kind, 32),
    agents: Math.min(
      999,
      countAgents(agents, (state) => LIVE_AGENT_STATES.has(state)),
    ),
    spans: signal.spans.slice(-32).map(({ kind, sinceMs }) => ({ kind: cut(kind, 32), sinceMs })),
    failed: signal.failed && { id: cut(signal.failed.id, 256), kind: cut(signal.failed.kind, 32) },
    need: needsYou && {
      what: cut(needsYou.what, 200),
      approvalId: cutOrNone(needsYou.approvalId, 256),
      questionId: cutOrNone(needsYou.questionId, 256),
      agentKey: cutOrNone(needsYou.agentKey, 256),
      since: needsYou.since,
    },
    // What went well long ago is no news; what failed stays worth a look.
    outcome:
      outcome && (isNews || outcome.kind === 'failed')
        ? {
            kind: outcome.kind,
            token: cut(outcome.token, 512),
            reason: cutOrNone(outcome.reason, 300),
            at: outcome.at,
            seq: wholeSeq(outcome.seq),
          }
        : null,
    seq,
    live: live && word === 'live',
  }
}

const wholeSeq = (seq: number) => Math.max(0, Math.floor(seq))

/** An ending is told as the outcome. */
const stateOf = (state: VuzezStateName): VuzezJob['state'] =>
  state === 'ready' || state === 'blocked' ? 'resting' : state

/** As far as anybody knows it goes on as it was. */
function whileAway({ activeTurnId }: ThreadState, needs: boolean): { state: VuzezJob['state']; act: VuzezAct } {
  if (needs) return { state: 'needs_you', act: 'needs' }
  return activeTurnId ? { state: 'running', act: 'busy' } : { state: 'resting', act: 'rest' }
}

/** What the report of a failed turn says. Null for an ending that is no turn's. */
export function failureDetail({ entries, model }: ThreadState, token: string, reason: string | null): string {
  const error = entries.all.findLast(
    (entry) => entry.kind === 'tool' && entry.item.kind === 'error' && entry.turnId === token,
  )
  const said = error?.kind === 'tool' ? (error.item.detail || error.item.summary).slice(0, 600) : null
  return `model ${model ?? 'not set'}; ${said || reason || 'no reason given'}`
}

/** With a need; with news; at work; with older news; the rest. */
function rank({ need, outcome, state }: VuzezJob, isNews: boolean) {
  if (need) return 0
  if (outcome && isNews) return 1
  if (state === 'running' || state === 'stopping') return 2
  return outcome ? 3 : 4
}

const byId = (a: VuzezJob, b: VuzezJob) => (a.id < b.id ? -1 : 1)

/** As many as a window may publish, the most urgent ones. */
export function publishedJobs(all: readonly { job: VuzezJob; isNews: boolean }[], most = 128): VuzezJob[] {
  const ranked = all.toSorted((a, b) => rank(a.job, a.isNews) - rank(b.job, b.isNews) || byId(a.job, b.job))
  return ranked
    .slice(0, most)
    .map(({ job }) => job)
    .sort(byId)
}
