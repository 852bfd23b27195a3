/**
 * Follows a program that begins its calls without waiting until it may, so that there is no moment before one of them at
 * which its folder lies still. What lay there before a call is what the one before has left.
 */
import { type Clock, pause } from '#core/clock.ts'
import type { CallRecord } from './records.ts'
import type { Snapshot } from './snapshots.ts'

/** A call at work. */
export interface Running {
  record: CallRecord
  /** How its folder lay before. */
  snapshot: Snapshot | null
  /** The files that it says it changes. None: it can be any. */
  names: readonly string[]
  /** It has ended, and is being looked at. */
  isOver: boolean
  /** Others write there already, so nobody can tell any more what it has changed. */
  isTooLate: boolean
}

export interface TrailNeeds {
  clock: Clock
  snapshot(): Promise<Snapshot | null>
  /** Keeps that a call is at work since then. `files` are those that it names. */
  note(call: string, began: number, files: readonly string[]): Running
  /** Does it once all is known that was done in the folder before. */
  queue(work: () => Promise<void>): Promise<void>
  /** Works out what they have changed together, and whose is what. */
  settle(
    calls: readonly Running[],
    before: Snapshot | null,
    since: number,
    open: () => Iterable<Running>,
  ): Promise<void>
  /** They have changed nothing. */
  acquit(call: Running): Promise<void>
  /** Whether it is done before the program has waited too long. */
  inTime(work: Promise<void>): Promise<boolean>
}

export type Trail = ReturnType<typeof createTrail>

export function createTrail({ clock, snapshot, note, queue, settle, acquit, inTime }: TrailNeeds) {
  const open = new Map<string, Running>()
  let over: Running[] = []
  let before: Snapshot | null = null
  let since = clock.now()
  let isOver = false

  async function renew() {
    await before?.forget()
    since = clock.now()
    before = isOver ? null : await snapshot()
  }

  /** Many calls can end while the last ones are looked at. They are looked at together. */
  async function look() {
    if (!over.length) return
    const [old, from] = [before, since]
    before = null
    // What is written from now on is seen twice rather than never, unless too much is kept to go on with it.
    if (!old?.isFull()) await renew()
    const calls = over
    over = []
    await settle(
      calls.toSorted((a, b) => a.record.began - b.record.began),
      old,
      from,
      () => open.values(),
    )
    if (!before) await renew()
  }

  return {
    /** The program waits: nothing is written until this is done. */
    renew: () => queue(renew),

    /** It hasn't waited. `at` is null where it was told only once it was over. */
    began(call: string, files: readonly string[], at: number | null) {
      if (!isOver) open.set(call, note(call, at ?? since, files))
    },

    /** It has asked first, and is about to begin. */
    async begin(call: string, files: readonly string[]) {
      // It can ask more than once.
      if (open.has(call)) return
      const isKnown = open.size > 0 || (await inTime(queue(renew)))
      if (isOver) return
      const known = note(call, clock.now(), files)
      known.isTooLate = !isKnown
      open.set(call, known)
    },

    /** It was told, and then not done. */
    drop(call: string) {
      const known = open.get(call)
      if (known && open.delete(call)) void acquit(known)
    },

    end(call: string) {
      const known = open.get(call)
      if (!known) return
      open.delete(call)
      known.isOver = true
      over.push(known)
      void queue(look)
    },

    /** The turn is over. What is still at work has so long to be gone. */
    stop(delay: number) {
      isOver = true
      const left = [...open.values()]
      open.clear()
      for (const one of left) one.isOver = true
      const gone = left.length ? pause(clock, delay) : null
      void queue(async () => {
        await gone
        over.push(...left)
        await look()
        await renew()
      })
    },
  }
}
