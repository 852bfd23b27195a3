/**
 * One Vuzez for all windows. Each window publishes its conversations on the host's board and shows what stands there of
 * all of them. Without a board it shows its own.
 */
import { shallow } from 'zustand/shallow'
import { createStore } from 'zustand/vanilla'
import type { PageGlobals, VuzezApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { VuzezBoardState, type VuzezJob } from '#core/vuzez/job.ts'
import { mergeVuzezJobs } from '#core/vuzez/merge.ts'
import { aggregateVuzez, type VuzezLook } from '#renderer/foundation/persona/look.ts'
import {
  closeCustomize,
  closeRoutines,
  closeVuzezFullView,
  closeVuzezSheet,
  revealNeed,
  setVuzezSignal,
} from '#renderer/foundation/slots.ts'
import type { SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { createOutcomeFlashStore } from './flash.ts'
import { createVuzezStatusStore, type ShownVuzez } from './shown.ts'

export interface VuzezStatus extends ShownVuzez {
  /** Its own conversation has something new. */
  unread: 0 | 1
  homeId: string | null
  /** The conversations that it watches. */
  jobIds: ReadonlySet<string>
}

/** What the window is about. */
export interface VuzezPlace {
  person: string | null
  /** The person's account as it is now; another one after each sign-in. */
  incarnation: string | null
  folder: string | null
  homeId: string | null
  /** The Engine is away for a moment. */
  reconnecting: boolean
  /** The conversation that the person looks at. */
  inView: string | null
}

export interface VuzezNeeds {
  roster: SessionRoster
  open(id: string): void
  openHome(): void
  board?: VuzezApi | null
  clock?: Clock
}

export function closeVuzezOverlays(): void {
  closeCustomize({ restoreFocus: false })
  closeRoutines({ restoreFocus: false })
  closeVuzezFullView()
  closeVuzezSheet()
}

const noPlace: VuzezPlace = {
  ...{ person: null, incarnation: null, folder: null, homeId: null },
  ...{ reconnecting: false, inView: null },
}

export function createVuzezPresence(needs: VuzezNeeds) {
  const { roster, open, openHome, clock = systemClock } = needs
  const { board = (globalThis as Partial<PageGlobals>).ridavuzVuzez ?? null } = needs
  const flash = createOutcomeFlashStore(clock)
  const shown = createVuzezStatusStore(clock)
  /** Without a board: the endings that were seen here. */
  const seenHere = new Map<string, string>()
  let place = noPlace
  let state: VuzezBoardState | null = null
  let jobs: readonly VuzezJob[] = []
  let published = ''
  let signal = ''
  let endBoard: Off = () => {}

  function isSeen(id: string, token: string) {
    const now = flash.get()
    if (now?.id === id && now.token === token) return false
    return (board ? state?.ack[id] : seenHere.get(id)) === token
  }

  function compose(all: readonly VuzezJob[]): VuzezLook {
    const { vuzezName: name } = roster.snapshot()
    const look = aggregateVuzez(all, { name, inView: place.inView, seen: isSeen })
    if (!place.reconnecting || (look.state !== 'resting' && look.state !== 'stopped')) return look
    const caption = translate('state.reconnecting')
    const label = translate('vuzez.label', { name, caption })
    return { ...look, state: 'reconnecting', act: 'still', mark: null, settles: null, caption, label }
  }

  const status = createStore<VuzezStatus>(() => {
    shown.push({ jobs, compose, inView: null })
    return { ...shown.get()!, unread: 0, homeId: null, jobIds: new Set() }
  })

  /** Those of the board that concern this person, and this window's own, which it knows best. */
  function allJobs(): readonly VuzezJob[] {
    const { jobs: own } = roster.snapshot()
    const others = state?.jobs.filter(({ cloud }) => !cloud || state?.person === place.person) ?? []
    return others.length > 0
      ? mergeVuzezJobs([
          { jobs: others, at: 0 },
          { jobs: own, at: 1 },
        ])
      : own
  }

  function look() {
    const next = allJobs()
    if (JSON.stringify(next) !== JSON.stringify(jobs)) {
      jobs = next
      flash.push(jobs)
    }
    const viewed = jobs.find(({ id }) => id === place.inView)
    if (!board && viewed?.outcome) seenHere.set(viewed.id, viewed.outcome.token)
    shown.push({ jobs, compose, inView: place.inView })
    publish()
    show()
  }

  function show() {
    const now = shown.get()!
    const { homeUnread: unread } = roster.snapshot()
    const { jobIds: known } = status.getState()
    const isSame = known.size === jobs.length && jobs.every(({ id }) => known.has(id))
    const jobIds = isSame ? known : new Set(jobs.map(({ id }) => id))
    const whole = { ...now, unread, homeId: place.homeId, jobIds }
    if (!shallow(whole, status.getState())) status.setState(whole)
    const next = { act: now.act, agents: now.agents, ...now.signal }
    const text = JSON.stringify(next)
    if (text === signal) return
    signal = text
    setVuzezSignal(next)
  }

  function publish() {
    const { me, jobs } = roster.snapshot()
    const { person, incarnation, inView: viewing } = place
    // The roster still has somebody else's conversations.
    if (!board || me !== person) return
    const next = { person, incarnation, viewing, jobs: [...jobs] }
    const text = JSON.stringify(next)
    if (text === published) return
    published = text
    board.publish(next).catch(() => {})
  }

  function followBoard() {
    endBoard()
    state = null
    seenHere.clear()
    flash.reset()
    // The next look tells the flash anew what had ended before.
    jobs = []
    if (!board) return
    let isOver = false
    const hear = (value: unknown) => {
      const next = VuzezBoardState.safeParse(value)
      if (isOver || !next.success || (state && next.data.revision < state.revision)) return
      state = next.data
      look()
    }
    const off = board.onChanged(hear)
    board.state().then(hear, () => {})
    endBoard = () => {
      isOver = true
      off()
    }
  }

  function reveal(id: string) {
    closeVuzezOverlays()
    const need = jobs.find((job) => job.id === id)?.need
    if (need) revealNeed({ id, approvalId: need.approvalId, questionId: need.questionId })
    open(id)
  }

  /** Shows a conversation in the window of its folder. */
  async function openJob(id: string) {
    const job = jobs.find((one) => one.id === id)
    const isOurs = !job || job.cloud || !job.folder || job.folder === place.folder
    const isElsewhere = !(roster.has(id) && isOurs) && board !== null
    const isOpen = isElsewhere && (await board.open({ id, folder: job?.folder ?? null }).catch(() => false))
    if (!isOpen) reveal(id)
  }

  return {
    status,
    reveal,
    openJob: (id: string) => void openJob(id),
    /** Goes where it points. */
    openVuzez() {
      const { target, needs } = status.getState()
      const id = target.kind === 'job' ? target.id : target.kind === 'list' ? needs[0]?.id : undefined
      if (id) return void openJob(id)
      closeVuzezOverlays()
      openHome()
    },
    setPlace(next: Partial<VuzezPlace>) {
      const isSomebodyElse = next.person !== undefined && next.person !== place.person
      place = { ...place, ...next }
      if (isSomebodyElse) followBoard()
      look()
    },
    /** The host has made a new state, and may have forgotten what stood on its board. */
    republish() {
      published = ''
      publish()
    },
    start(): Off {
      const ends = [roster.subscribe(look), flash.subscribe(look), shown.subscribe(show)]
      followBoard()
      look()
      return () => {
        endBoard()
        for (const end of ends) end()
        flash.dispose()
        shown.dispose()
        signal = ''
        setVuzezSignal(null)
      }
    },
  }
}
