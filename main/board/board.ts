/**
 * One Vuzez for all windows. Each window tells of the conversations that it follows; the board makes one list of them for
 * each person, remembers which results they have seen, and gives it to every window. It also knows which window to bring
 * forward for a conversation. It is made anew from the windows after each start.
 */
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import { boardJobs, type VuzezBoardPublish, type VuzezBoardState, type VuzezJob } from '#core/vuzez/job.ts'
import { mergeVuzezJobs } from '#core/vuzez/merge.ts'
import type { Shell } from '#desktop/shell.ts'
import type { AccountChanges } from '#main/bridge/bridge.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { StateAccount } from '#main/state/account.ts'
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'
import { comeForward } from '#main/windows/forward.ts'

export interface VuzezBoardNeeds {
  shell: Pick<Shell, 'windows'>
  clock: Clock
  windowContexts: WindowContexts
  engines: { accountEngineFor(window: WindowContext): EngineSupervisor | null }
  account: Pick<StateAccount, 'accountIdOf' | 'isAccountKnown'> & AccountChanges
  state: { accountIncarnation(window: WindowContext): string | null }
  logError(context: string, error: unknown): void
}

export type VuzezBoard = ReturnType<typeof createVuzezBoard>

/** What a window told last, and when. */
interface Publication extends VuzezBoardPublish {
  at: number
}

const broadcastMs = 16
const mostSeen = 512

export function createVuzezBoard(needs: VuzezBoardNeeds) {
  const { shell, clock, windowContexts, account } = needs
  const publications = new Map<WindowContext, Publication>()
  /** By conversation, for shared ones also by person: the last result that was seen. The latest stand last. */
  const seen = new Map<string, string>()
  /** The text of the last board that each window got. */
  const sent = new Map<WindowContext, string>()
  const focusedAt = new WeakMap<WindowContext, number>()
  let lastPerson: string | null = null
  let revision = 0
  let planned = false

  /**
   * Whose window it is. While nobody can say (its Engine restarts, or isn't asked because the window is hidden), it is
   * whom it was: all Engines share one account.
   */
  function personOf(window: WindowContext): string | null {
    const engine = needs.engines.accountEngineFor(window)
    const id = account.accountIdOf(engine)
    if (id !== null || (engine && account.isAccountKnown(engine))) lastPerson = id
    return lastPerson
  }

  /** Whether what a window told is told for the person who uses it now. */
  function isCurrent(window: WindowContext, { person, incarnation }: Publication) {
    if (person !== personOf(window)) return false
    const now = person === null ? null : needs.state.accountIncarnation(window)
    return now === null || now === incarnation
  }

  const seenKey = ({ id, cloud }: VuzezJob, person: string | null) => `${cloud ? (person ?? '') : ''}\0${id}`

  function jobsFor(person: string | null) {
    const lists = liveContexts(windowContexts).flatMap((window) => {
      const told = publications.get(window)
      if (!told) return []
      const shared = told.person === person && isCurrent(window, told)
      return [{ jobs: shared ? told.jobs : told.jobs.filter(({ cloud }) => !cloud), at: told.at }]
    })
    return mergeVuzezJobs(lists)
  }

  /** Which jobs stay when there are too many: what the person must do or has not seen, then what works. */
  function rank(job: VuzezJob, person: string | null) {
    if (job.need) return 0
    if (job.outcome && seen.get(seenKey(job, person)) !== job.outcome.token) return 1
    if (job.state === 'running' || job.state === 'stopping') return 2
    return job.outcome ? 3 : 4
  }

  function stateFor(person: string | null): VuzezBoardState {
    let jobs = jobsFor(person)
    if (jobs.length > boardJobs) {
      const ranked = jobs.map((job) => ({ job, rank: rank(job, person) })).sort((a, b) => a.rank - b.rank)
      const kept = new Set(ranked.slice(0, boardJobs).map(({ job }) => job))
      jobs = jobs.filter((job) => kept.has(job))
    }
    const ack = jobs.flatMap((job) => {
      const token = seen.get(seenKey(job, person))
      return token === undefined ? [] : [[job.id, token] as const]
    })
    return { revision, person, jobs, ack: Object.fromEntries(ack) }
  }

  function scheduleBroadcast() {
    if (planned) return
    planned = true
    clock.after(broadcastMs, () => {
      planned = false
      revision++
      broadcast()
    })
  }

  function broadcast() {
    const boards = new Map<string | null, { state: VuzezBoardState; text: string }>()
    for (const window of liveContexts(windowContexts)) {
      const person = personOf(window)
      let board = boards.get(person)
      if (!board) {
        const state = stateFor(person)
        board = { state, text: JSON.stringify([person, state.jobs, state.ack]) }
        boards.set(person, board)
      }
      if (sent.get(window) === board.text) continue
      sent.set(window, board.text)
      window.window.page.push('vl:vuzez-changed', board.state)
    }
  }

  /** A result that the person has before their eyes is seen. */
  function acknowledgeViewedOutcome(context: WindowContext) {
    const { window } = context
    const told = publications.get(context)
    const inSight = window.focused && window.visible && !window.minimized
    if (!told || told.viewing === null || !inSight || !isCurrent(context, told)) return
    const job = jobsFor(told.person).find(({ id }) => id === told.viewing)
    if (!job?.outcome) return
    const key = seenKey(job, told.person)
    if (seen.get(key) === job.outcome.token) return
    seen.delete(key)
    seen.set(key, job.outcome.token)
    if (seen.size > mostSeen) seen.delete(seen.keys().next().value!)
    scheduleBroadcast()
  }

  function forget(window: WindowContext) {
    sent.delete(window)
    if (publications.delete(window)) scheduleBroadcast()
  }

  function publish(window: WindowContext, board: VuzezBoardPublish | null): boolean {
    if (!board) {
      forget(window)
      return false
    }
    const publication = { ...board, at: clock.elapsed() }
    publications.set(window, publication)
    acknowledgeViewedOutcome(window)
    scheduleBroadcast()
    return isCurrent(window, publication)
  }

  /**
   * The window among `windows` in which a conversation is best shown: one that shows it already, else one on its folder.
   * Any other would have to leave its own folder, unless the conversation is a shared one. The Vuzez's own conversation
   * belongs to no window, so it takes none over.
   */
  function chooseWindow(id: string, from: WindowContext, windows: WindowContext[], folder?: string | null) {
    const person = personOf(from)
    const candidates = windows.flatMap((window) => {
      const told = publications.get(window)
      const job = told?.jobs.find((one) => one.id === id)
      if (!told || !job || job.home) return []
      const mayShow = !job.cloud || (told.person === person && isCurrent(window, told))
      return mayShow ? [{ window, job, views: told.viewing === id }] : []
    })
    const found =
      candidates.find(({ views }) => views) ??
      candidates.find(({ window, job }) => window.folder !== null && window.folder === (folder ?? job.folder)) ??
      candidates.filter(({ job }) => job.cloud).sort((a, b) => lastFocus(b.window) - lastFocus(a.window))[0]
    return found?.window ?? null
  }

  const lastFocus = (window: WindowContext) => focusedAt.get(window) ?? 0

  /** Shows a conversation in another window than the one that asks; false when it must show it itself. */
  function openVuzezJob(from: WindowContext, { id, folder }: { id: string; folder: string | null }): boolean {
    const others = liveContexts(windowContexts).filter((window) => window !== from)
    const to = chooseWindow(id, from, others, folder)
    if (!to) return false
    to.window.page.push('vl:notification-open', `conversation:${id}`)
    comeForward(to.window).catch((error) => needs.logError('vuzez', error))
    return true
  }

  function watch(context: WindowContext) {
    const { window } = context
    const noteFocus = (focused: boolean) => {
      if (!focused) return
      focusedAt.set(context, clock.elapsed())
      acknowledgeViewedOutcome(context)
    }
    noteFocus(window.focused)
    window.onFocus(noteFocus)
    window.onState(() => acknowledgeViewedOutcome(context))
    window.page.onNavigationStart(({ main, sameDocument }) => {
      if (main && !sameDocument) forget(context)
    })
    window.page.onCrashed(() => forget(context))
    window.onClosed(() => forget(context))
  }

  return {
    initVuzezBoard() {
      shell.windows.onOpened((window) => {
        const context = windowContexts.get(window.page.id)
        if (context) watch(context)
      })
      account.onAccountChange(scheduleBroadcast)
    },
    personOf,
    /** Where the person would look for a conversation; null when no window is better than another. */
    windowOfConversation: (id: string, from: WindowContext) =>
      chooseWindow(id, from, [from, ...liveContexts(windowContexts).filter((window) => window !== from)]),
    openVuzezJob,
    handlers: {
      'vl:vuzez-publish': publish,
      'vl:vuzez-state': (window) => stateFor(personOf(window)),
      'vl:vuzez-open': openVuzezJob,
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
