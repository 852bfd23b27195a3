/** One store of the page and its record: each follows the changes of the other. */
import type { StoreApi } from 'zustand/vanilla'
import type { Clock } from '#core/clock.ts'
import type { PageDatabase } from './database.ts'

/** How a store's state becomes a record and comes back. */
export interface Codec<State extends object, Saved> {
  /** The record if it is one of ours. What can't be read stays until the next change writes over it. */
  parse(value: unknown): Saved | null | false
  /** Null when there is nothing to keep. */
  encode(state: State): Saved | null
  /**
   * What is too large to be written with every change, by its name: each part has a record of its own, which is written
   * once and goes when the state no longer has it. Null for one that is on the disk and can't be read.
   */
  parts?(state: State): ReadonlyMap<string, Blob | null>
  /** How to read the parts of a record that `restore` is going to need. Null when it needs none. */
  unpacker?(saved: Saved, before: Saved | null): ((readPart: ReadPart) => Promise<Saved>) | null
  /**
   * Puts what is stored into the state. `before` is the last record that both had in common (null: none yet): what
   * differs from it was changed here or there. No word of either may get lost.
   */
  restore(state: State, saved: Saved | null, before: Saved | null): Partial<State>
  /** Whether a change of the state is one of the record. */
  changed(next: State, previous: State): boolean
  /** Too much to be written at every key. */
  heavy?(state: State): boolean
  /** The state without what is too large to hold while nobody looks at it. Null when all must stay. */
  lighten?(state: State): Partial<State> | null
}

/** Answers undefined when there is none. */
export type ReadPart = (name: string) => Promise<unknown>

interface BindingNeeds<State extends object, Saved> {
  store: StoreApi<State>
  key: string
  codec: Codec<State, Saved>
  database: PageDatabase
  clock: Clock
  setFailed(key: string, isFailed: boolean): void
}

export type Binding = ReturnType<typeof bind>

/** To write a store's record. */
interface Attempt {
  key: string
  /** What becomes of the record, or `notYet`: then `prepare` brings about what is missing. */
  next(record: unknown): unknown
  prepare(): Promise<boolean>
  done(): Promise<void>
}

const notYet = Symbol()

const heavyMs = 1500

/** No record is the same as this. */
const forgotten = Symbol()

export function bind<State extends object, Saved>(needs: BindingNeeds<State, Saved>) {
  const { store, codec, database, clock } = needs
  let { key } = needs
  /** The record as it was last seen, and what it said. */
  let seen: unknown
  let before: Saved | null = null
  /** How often it was seen. */
  let looks = 0
  /** The record is yet to be read: for the first time, because the last try failed, or after a rest. */
  let mustRead = true
  /** It was put to rest, and no flush has asked for it since. */
  let isAsleep = false
  let isUnreadable = false
  /** It has another key, or lies in another database, and wasn't seen there yet. */
  let hasMoved = false
  /** The parts that have their records. */
  const stored = new Set<string>()
  let edits = 0
  let written = 0
  let isTaking = false
  let writing: Promise<boolean> | null = null
  let cancelTimer: (() => void) | null = null

  const isDirty = () => edits !== written
  const setFailed = (isFailed: boolean) => needs.setFailed(key, isFailed)

  const partKey = (name: string) => `${key}:${name}`

  async function readPart(name: string) {
    const part = await database.readRecord(partKey(name))
    if (part !== undefined) stored.add(name)
    return part
  }

  async function writeParts(parts: readonly (readonly [string, Blob | null])[]): Promise<boolean> {
    for (const [name, part] of parts) {
      if (!(await database.writeRecord(partKey(name), part))) return false
      stored.add(name)
    }
    return true
  }

  async function deleteParts(names: readonly string[]) {
    for (const name of names) stored.delete(name)
    if (names.length > 0) await database.deleteRecordsWithPrefix(...names.map(partKey))
  }

  /** Changes the state without that being an edit. */
  function put(change: Partial<State>) {
    isTaking = true
    try {
      store.setState(change)
    } finally {
      isTaking = false
    }
  }

  /** What a record says, unless it is the one that was seen last. */
  const newsIn = (record: unknown) => (record !== undefined && !isSame(record, seen) && codec.parse(record)) || null

  /** Takes over what has changed in the record since it was last seen. */
  function take(record: unknown, saved: Saved | null) {
    const isFirst = looks++ === 0
    mustRead = false
    // That it isn't there is no sign that somebody has emptied it: it never arrived.
    if (hasMoved && record === undefined) {
      seen = undefined
      before = null
      stored.clear()
    }
    hasMoved = false
    if (isSame(record, seen)) return
    seen = record
    isUnreadable = record !== undefined && saved === null
    if (isUnreadable) return
    // Somebody who has emptied the field before its old words came doesn't want them.
    const isUnwanted = isFirst && isDirty() && codec.encode(store.getState()) === null
    if (!isUnwanted) put(codec.restore(store.getState(), saved, before))
    before = saved
  }

  async function read(): Promise<boolean> {
    try {
      const look = looks
      const record = await database.readRecord(key)
      const saved = newsIn(record)
      const unpack = saved && codec.unpacker?.(saved, before)
      const unpacked = unpack ? await unpack(readPart) : saved
      // Meanwhile a newer record may have been written, or taken, or the store been put to rest.
      const isOver = unpack && !isSame(await database.readRecord(key), record)
      if (isOver || look !== looks) return isResting() || read()
      take(record, unpacked)
      setFailed(isUnreadable)
      return true
    } catch {
      mustRead = true
      setFailed(true)
      return false
    }
  }

  function attempt(): Attempt {
    let upTo = edits
    let next: Saved | null = null
    let hasPartsToRead = false
    let parts: [string, Blob | null][] = []
    const isMissing = ([name, part]: [string, Blob | null]) => part !== null && !stored.has(name)
    return {
      key,
      next(record) {
        const saved = newsIn(record)
        // A transaction waits for nothing else.
        hasPartsToRead = Boolean(saved && codec.unpacker?.(saved, before))
        if (hasPartsToRead) return notYet
        take(record, saved)
        parts = [...(codec.parts?.(store.getState()) ?? [])]
        if (parts.some(isMissing)) return notYet
        upTo = edits
        next = codec.encode(store.getState())
        return next
      },
      prepare: () => (hasPartsToRead ? read() : writeParts(parts.filter(isMissing))),
      async done() {
        seen = next ?? undefined
        before = next
        written = upTo
        await deleteParts([...stored].filter((name) => !parts.some(([kept]) => kept === name)))
      },
    }
  }

  const writeOnce = () => writeTogether(database, [{ attempt }])

  /** `isPatient`: what is typed meanwhile may wait for its own timer. */
  async function write(isPatient: boolean): Promise<boolean> {
    let isWritten = await writeOnce()
    while (isWritten && isDirty() && !(isPatient && cancelTimer)) isWritten = await writeOnce()
    return isWritten
  }

  function stopTimer() {
    cancelTimer?.()
    cancelTimer = null
  }

  /** Nobody else writes the record until `work` has ended. */
  async function during(work: Promise<boolean>): Promise<boolean> {
    writing = work
    try {
      const isWritten = await work
      setFailed(!isWritten)
      return isWritten
    } finally {
      writing = null
    }
  }

  /** Whether the record holds what the store does. */
  async function flush(isPatient = false): Promise<boolean> {
    stopTimer()
    isAsleep = false
    if (writing) return (await writing) && (!isDirty() || flush(isPatient))
    if (!isDirty()) return !mustRead || read()
    return during(write(isPatient))
  }

  const isResting = () => isAsleep && !isDirty()

  /** Somebody else has written. What wasn't written here yet meets it on its own way to the disk. */
  function look() {
    if (writing) void writing.then(look)
    else if (!isDirty() && !isResting()) void read()
  }

  store.subscribe((state, previous) => {
    if (isTaking || !codec.changed(state, previous)) return
    edits++
    if (!codec.heavy?.(state)) void flush()
    else cancelTimer ??= clock.after(heavyMs, () => void flush(true))
  })
  void read()

  return {
    isDirty,
    isResting,
    isWriting: () => writing !== null,
    attempt,
    during,
    flush,
    look,

    /** Goes on under another key. Whoever asks for that has begun to bring the record there. */
    moveTo(next: string) {
      setFailed(false)
      key = next
      hasMoved = true
    },

    /** The database has begun anew, without it. */
    writeAnew() {
      hasMoved = true
      edits++
      void flush()
    },

    /** Lets go of what is large, if the record has it. The next flush brings it back, like news from another window. */
    rest() {
      const isKept = !isDirty() && !writing && !mustRead && !isUnreadable
      const light = isKept && codec.lighten?.(store.getState())
      if (!light) return
      before = codec.encode({ ...store.getState(), ...light })
      seen = forgotten
      looks++
      mustRead = true
      isAsleep = true
      put(light)
    },

    /** Empties the store and forgets what wasn't written yet. Completes when nothing is under way any more. */
    async empty() {
      stopTimer()
      put(codec.restore(store.getState(), null, codec.encode(store.getState())))
      written = edits
      stored.clear()
      await writing
      setFailed(false)
    },
  }
}

/** Writes several records in one moment: the disk has all of them, or none. */
export async function writeTogether(
  database: PageDatabase,
  bindings: readonly { attempt(): Attempt }[],
): Promise<boolean> {
  const attempts = bindings.map(({ attempt }) => attempt())
  let isReady = false
  const isWritten = await database.changeRecords(
    attempts.map(({ key }) => key),
    (records) => {
      const next = attempts.map((one, at) => one.next(records[at]))
      isReady = !next.includes(notYet)
      return isReady ? next : records
    },
  )
  if (!isWritten) return false
  if (isReady) await Promise.all(attempts.map((one) => one.done()))
  else for (const one of attempts) if (!(await one.prepare())) return false
  return isReady || writeTogether(database, bindings)
}

/** Of values that a database can hold. Blobs count as the same: the id beside one tells what it holds. */
function isSame(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  const keys = Object.keys(a)
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && isSame(a[key as never], b[key as never]))
  )
}
