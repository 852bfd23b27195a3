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
  /** Something was written there that nobody can tell from what it has changed. */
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
    others: () => Iterable<Running>,
  ): Promise<void>
  /** They have changed nothing. */
  acquit(call: Running): Promise<void>
  /** Whether it is done before the program has waited too long. */
  inTime(work: Promise<void>): Promise<boolean>
}

export type Trail = ReturnType<typeof createTrail>

/** How the folder lay then. */
interface Start {
  snapshot: Snapshot
  since: number
}

/** After so long without a call its start is taken anew, at first and at last. */
const [soonest, latest] = [5000, 30_000]
/** An edit that is told only once it was over has begun no earlier. */
const longestEdit = 1000

export function createTrail({ clock, snapshot, note, queue, settle, acquit, inTime }: TrailNeeds) {
  const open = new Map<string, Running>()
  let over: Running[] = []
  let before: Start | null = null
  /** The start before that one, for a call that turns out to have begun earlier. */
  let early: Start | null = null
  /** When the last calls were looked at. */
  let since = clock.now()
  let isOver = false

  const atWork = () => [...open.values(), ...over]

  async function take(): Promise<Start | null> {
    const since = clock.now()
    const taken = await snapshot()
    return taken && { snapshot: taken, since }
  }

  async function forget(...starts: (Start | null)[]) {
    for (const start of starts) await start?.snapshot.forget()
  }

  async function renew() {
    const start = await take()
    // Whoever has begun meanwhile may have written something already.
    if (before && atWork().length) return forget(start)
    const old = [before, early]
    before = start
    early = null
    since = start?.since ?? clock.now()
    await forget(...old)
  }

  /** Where nobody knew how it lay, of those at work only a part would be seen. */
  async function startAnew() {
    const isLost = !before
    await renew()
    if (isLost) for (const one of atWork()) one.isTooLate = true
  }

  /** While the program thinks, the person may go on with a file that it changes next. What they have written stays theirs. */
  async function stayClose() {
    for (let ms = soonest; !isOver; ms = Math.min(ms * 1.5, latest)) {
      await pause(clock, ms)
      const old = before
      if (isOver || !old || atWork().length) {
        ms = soonest
        continue
      }
      const start = await take()
      if (!start || isOver || before !== old || atWork().length) await forget(start)
      else {
        before = start
        if (early) await forget(old)
        else early = old
      }
    }
  }

  /** Many calls can end while the last ones are looked at. They are looked at together. */
  async function look(isLast = false) {
    if (!over.length) return
    const [old, unused] = [before, early]
    before = early = null
    await forget(unused)
    // What is written from now on is seen twice rather than never, unless too much is kept to go on with it.
    if (!isLast && !old?.snapshot.isFull()) await renew()
    const calls = over.toSorted((a, b) => a.record.began - b.record.began)
    over = []
    await settle(calls, old?.snapshot ?? null, old?.since ?? since, atWork)
    if (!before && !isLast) await startAnew()
  }

  void stayClose()

  return {
    /** The program waits: nothing is written until this is done. */
    renew: () => queue(startAnew),

    /** It hasn't waited. `at` is null where it was told only once it was over. */
    began(call: string, files: readonly string[], at: number | null) {
      if (isOver) return
      const began = at ?? (files.length ? Math.max(since, clock.now() - longestEdit) : since)
      open.set(call, note(call, began, files))
      if (!before || !early || began >= before.since) return
      void forget(before)
      before = early
      early = null
    },

    /** It has asked first, and is about to begin. */
    async begin(call: string, files: readonly string[]) {
      // It can ask more than once.
      let isIn = open.has(call)
      const enter = (isTooLate: boolean) => {
        if (isIn || isOver) return
        isIn = true
        open.set(call, Object.assign(note(call, clock.now(), files), { isTooLate }))
      }
      if (open.size) return enter(false)
      const ready = queue(async () => {
        await startAnew()
        // Before any other start is taken.
        enter(false)
      })
      enter(!(await inTime(ready)))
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
      void queue(() => look())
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
        await look(true)
        await forget(before, early)
        before = early = null
      })
    },
  }
}
