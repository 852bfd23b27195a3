/** Makes the lists that a window tells of its conversations, and tells them only when they say something else. */
import type { Clock } from '#core/clock.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { createSignal } from '#core/signal.ts'
import type { VuzezJob } from '#core/vuzez/job.ts'
import { LIVE_AGENT_STATES } from '#renderer/foundation/persona/look.ts'
import type { ConversationListing } from '#renderer/foundation/state/list/listings.ts'
import { rowStateOf } from '#renderer/foundation/state/summaries/rowState.ts'
import { formatDay } from './days.ts'
import { getLocale, translate } from '#renderer/foundation/texts/texts.ts'
import type { RowState, ThreadState, ThreadView } from '#renderer/foundation/thread/types.ts'
import { cloudFailureNoticeOf } from './cloudFailure.ts'
import { publishedJobs, vuzezJob } from './job.ts'
import { conversationTitle } from './title.ts'
import type { RosterRow, RosterSnapshot } from './types.ts'

const restMs = 16

/** One conversation, as the roster knows it. */
export interface Told {
  meta: ConversationListing
  state: ThreadState
  /** Null when nobody keeps it up to date. */
  view: ThreadView | null
  live: boolean
  /** Its last turn ended while the page was there. */
  isNews: boolean
  /** It belongs to the person who is signed in, or to this computer. */
  isMine: boolean
}

export interface Everything {
  vuzezName: string
  me: string | null
  homeId: string | null
  told: readonly Told[]
}

const byAge = ({ meta: a }: Told, { meta: b }: Told) => {
  const [x, y] = [a.updatedAt ?? '', b.updatedAt ?? '']
  return x < y ? 1 : x > y ? -1 : 0
}

export function createPublisher(clock: Clock, look: () => Everything) {
  const changed = createSignal()
  let snapshot: RosterSnapshot = { rows: [], jobs: [], homeUnread: 0, vuzezName: look().vuzezName, me: null }
  let lastKey = ''
  let isScheduled = false
  let isWaiting = false
  /** Rows of the last time with what they said: who says the same again stays the same object. */
  let known = new Map<string, { text: string; row: RosterRow }>()

  function rowsOf(everything: Everything, jobs: ReadonlyMap<string, VuzezJob>) {
    const next: typeof known = new Map()
    for (const told of everything.told.toSorted(byAge)) {
      const { id } = told.meta
      const row = rosterRow(told, everything.me, jobs.get(id))
      const text = JSON.stringify(row)
      const old = known.get(id)
      next.set(id, old?.text === text ? old : { text, row })
    }
    known = next
    return [...next.values()]
  }

  /** Answers whether there is anything new. */
  function make(): boolean {
    const everything = look()
    const { told, homeId, me, vuzezName } = everything
    const all = told.flatMap((one) => jobOf(one, homeId) ?? [])
    const rows = rowsOf(everything, new Map(all.map(({ job }) => [job.id, job])))
    const jobs = publishedJobs(all)
    const homeUnread = told.some(({ meta }) => meta.id === homeId && meta.unread) ? 1 : 0
    // While a reply is written only the numbers of its events move on.
    const quietly = jobs.map((job) => ({ ...job, seq: 0 }))
    const key = JSON.stringify([rows.map(({ text }) => text), quietly, homeUnread, vuzezName, me, getLocale()])
    if (key === lastKey) return false
    lastKey = key
    snapshot = { rows: rows.map(({ row }) => row), jobs, homeUnread, vuzezName, me }
    return true
  }

  function tell() {
    isWaiting = false
    changed.tell()
  }

  return {
    snapshot: () => snapshot,
    subscribe: changed.on,
    /** Once whatever happens now has happened. Listeners hear a moment later, of all changes together. */
    schedule() {
      if (isScheduled) return
      isScheduled = true
      queueMicrotask(() => {
        isScheduled = false
        if (!make() || isWaiting) return
        isWaiting = true
        clock.after(restMs, () => {
          if (isWaiting) tell()
        })
      })
    },
    publishNow() {
      if (make() || isWaiting) tell()
    },
    /** Tells the next time even if nothing has changed. */
    forget() {
      lastKey = ''
    },
  }
}

function jobOf({ meta, state, view, live, isNews, isMine }: Told, homeId: string | null) {
  if (!view || !state.hydrated || !isMine || state.connection.state === 'blocked') return null
  const title = conversationTitle(state, meta)
  return { job: vuzezJob({ id: meta.id, state, view, title, home: meta.id === homeId, live, isNews }), isNews }
}

function rosterRow({ meta, state, view, live, isMine }: Told, me: string | null, job?: VuzezJob): RosterRow {
  const isGroup = meta.kind === 'group'
  const { needsYou = null, outcome = null } = view ?? {}
  const cloudFailure = cloudFailureNoticeOf(isMine ? me : null, meta, state, view)
  const connection = state.connection.state
  const need = needsYou?.question?.text ?? needsYou?.text
  const helpers = view?.agents.filter((agent) => LIVE_AGENT_STATES.has(agent.state)) ?? []
  return {
    id: meta.id,
    title: conversationTitle(state, meta),
    group: isGroup,
    ...(meta.role && { role: meta.role }),
    dayLabel: isGroup ? '' : formatDay(meta.updatedAt),
    updatedAt: isGroup ? null : meta.updatedAt,
    row: rowOf(state, view, job, isGroup),
    ended: outcome && { failed: outcome.kind === 'failed', at: outcome.at, token: outcome.token },
    needId: needsYou?.approvalId ?? needsYou?.questionId ?? null,
    needs: need === undefined ? null : redactCredentials(need),
    unread: meta.unread ? 1 : 0,
    agent: meta.agent,
    project: meta.project ?? null,
    ...(!isGroup && state.workspace && { folder: state.workspace }),
    computerId: meta.computerId ?? null,
    ...(helpers.length > 0 && { helpers: helpers.map(({ key, state }) => `${key} ${state}`).join() }),
    ...(meta.sessionId && { sessionId: meta.sessionId }),
    ...(live && (connection === 'reconnecting' || connection === 'offline') && { unreachable: true }),
    ...(cloudFailure && { cloudFailure }),
  }
}

function rowOf(state: ThreadState, view: ThreadView | null, job: VuzezJob | undefined, isGroup: boolean): RowState {
  const isCut = isGroup && state.connection.state === 'blocked'
  if ((job?.state === 'needs_you' && job.need) || (isCut && view?.needsYou)) return rowStateOf('needs_you')
  if (isCut) return { state: 'blocked', mark: 'danger', word: translate('state.disconnected') }
  return view?.row ?? rowStateOf('resting')
}
