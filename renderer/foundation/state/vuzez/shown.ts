/** The look of the Vuzez as it is on the screen: calm, whatever the conversations do. */
import { type Clock, systemClock } from '#core/clock.ts'
import { createSignal, type Off } from '#core/signal.ts'
import type { VuzezJob } from '#core/vuzez/job.ts'
import { type DebounceMemory, debounceVuzezJobs } from '#renderer/foundation/persona/debounce.ts'
import { holdVuzezLook, presentVuzezLook, type VuzezHold } from '#renderer/foundation/persona/hold.ts'
import type { VuzezLook } from '#renderer/foundation/persona/look.ts'
import { getLocale } from '#renderer/foundation/texts/texts.ts'
import type { TurnSignal } from '#renderer/foundation/thread/types.ts'

export type ShownVuzez = VuzezLook & { signal: TurnSignal }

/**
 * Kept between runs: when the timer fires, the last input is composed again with jobs debounced at
 * that moment, so compose can run without a new push.
 */
export interface VuzezInput {
  jobs: readonly VuzezJob[]
  compose(jobs: readonly VuzezJob[]): VuzezLook
  /** The conversation that the person looks at. */
  inView: string | null
}

/** Endings that have been celebrated. */
const mostSettled = 128

export type VuzezStatusStore = ReturnType<typeof createVuzezStatusStore>

export function createVuzezStatusStore(clock: Clock = systemClock) {
  const changed = createSignal()
  const memory: DebounceMemory = new Map()
  const settled = new Set<string>()
  let input: VuzezInput | null = null
  let hold: VuzezHold | null = null
  let shown: ShownVuzez | null = null
  let lastText = ''
  let spoken = getLocale()
  let cancel: Off = () => {}

  function run(isElsewhere: boolean) {
    if (!input) return
    const now = clock.elapsed()
    // What it said in another language isn't held.
    if (spoken !== getLocale()) hold = null
    spoken = getLocale()
    const { jobs, wakeAt: jobsAt } = debounceVuzezJobs(memory, input.jobs, now)
    const look = input.compose(jobs)
    const { hold: next, wakeAt: lookAt } = holdVuzezLook(hold, look, now, isElsewhere, settled)
    hold = next
    // The turn joins the set after holdVuzezLook was given it, so the run that first meets an
    // ending passes a set without it.
    if (next.truth.state === 'ready' && next.truth.turn !== null) settle(next.truth.turn)

    cancel()
    const due = [jobsAt, lookAt].filter((time) => time !== null)
    // One timer serves both waits, the earlier first: at 1000, with 1450 and 4000 due, it runs
    // after 450. An overdue time gives 0. Only a push can change what is in view, hence false.
    cancel = due.length > 0 ? clock.after(Math.max(0, Math.min(...due) - now), () => run(false)) : () => {}

    const present = presentVuzezLook(next, look)
    const text = JSON.stringify(present)
    // Equal text keeps the old object, so get() answers the same reference and subscribers hear
    // nothing.
    if (text === lastText) return
    lastText = text
    shown = present
    changed.tell()
  }

  function settle(turn: string) {
    settled.add(turn)
    // A Set keeps insertion order, so the 129th turn drops the oldest.
    if (settled.size > mostSettled) settled.delete(settled.values().next().value!)
  }

  return {
    get: () => shown,
    subscribe: changed.on,
    push(next: VuzezInput) {
      // The first push has nothing to compare with and never counts as looking elsewhere.
      const isElsewhere = input !== null && input.inView !== next.inView
      input = next
      run(isElsewhere)
    },
    dispose: () => cancel(),
  }
}
