/**
 * What each call of an agent has done to the files of its folder, worked out once, when it ends, and kept with the old
 * files. Only commands need their folder compared; a tool that writes a file says what it has written.
 */
import { createHash } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import type { Written } from '#engine/agent/provider.ts'
import { readOrdinary } from '#engine/run/ordinary.ts'
import type { Store } from '#engine/store/store.ts'
import { linkRevision } from '#engine/workspace/names.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { Copies } from './copies.ts'
import type { Difference } from './differences.ts'
import { createOwners, type Own, ownerOf } from './owners.ts'
import { cutPatch } from './patches.ts'
import { type CallRecord, type ChangedFile, saveCall, makeRoom } from './records.ts'
import type { Snapshot } from './snapshots.ts'
import { joinBeside, joinSteps } from './steps.ts'
import { createTrail, type Running, type Trail } from './trail.ts'

export interface Call {
  thread: string
  turn: string
  call: string
  /** As a real path. */
  folder: string
}

export interface ChangesNeeds {
  store: Store
  clock: Clock
  workspaces: Pick<Workspaces, 'enter' | 'files'>
  copies: Copies
  snapshot(folder: string): Promise<Snapshot | null>
  prepare(folder: string): Promise<void>
  /** For what is on its way. */
  drafts: string
  log(line: string): void
}

export type Changes = ReturnType<typeof createChanges>

/** Of old files and patches, in all conversations. */
const mostKept = 1024 ** 3
const mostOfPatch = 256 * 1024
const mostOfPatches = 2 * 1024 * 1024
/** Whoever wants to write in a folder waits no longer for what was done there before. */
const patience = 10_000

export function createChanges({ store, clock, workspaces, copies, snapshot, prepare, drafts, log }: ChangesNeeds) {
  const ownOf = createOwners({ store, workspaces })
  const running = new Map<string, Running>()
  /** Whoever writes in a folder waits until it is known what the last one has done there. */
  const ending = new Map<string, Promise<void>>()

  async function save(record: CallRecord) {
    const gone = await store.write((sql) => {
      saveCall(sql, record)
      return makeRoom(sql, mostKept)
    })
    for (const { thread, call } of gone) await copies.forget(thread, call)
  }

  const inTime = (work: Promise<void>) =>
    Promise.race([work.then(() => true), pause(clock, patience).then(() => false)])

  /** To be called before anything is written in a folder. */
  async function makeWay(folder: string) {
    const last = ending.get(folder)
    if (!last || (await inTime(last))) return
    for (const one of running.values()) if (one.isOver && one.record.folder === folder) one.isTooLate = true
  }

  /** Keeps that it is at work. */
  function note(call: Call, began: number, more: Partial<Running> = {}) {
    const record = { ...call, began, ended: null, size: 0, files: null, truncated: false }
    const known: Running = { record, snapshot: null, names: [], isOver: false, isTooLate: false, ...more }
    running.set(call.call, known)
    return { known, saved: save(record).catch(unkept(call)) }
  }

  /** Before a command runs. */
  async function begin(call: Call) {
    await makeWay(call.folder)
    const began = clock.now()
    await note(call, began, { snapshot: await snapshot(call.folder) }).saved
  }

  /** An agent doesn't stop at what can't be kept of its work. */
  const unkept =
    ({ call }: Pick<Call, 'call'>) =>
    (error: unknown) =>
      log(`What ${call} changes is not kept: ${String(error)}`)

  /** After it, however it ended. Nobody needs to wait for that. */
  function end(call: string, delay = 0) {
    const known = running.get(call)
    if (!known) return
    known.isOver = true
    const isGone = delay ? pause(clock, delay) : null
    void queue(known.record.folder, async () => {
      await isGone
      await settle([known], known.snapshot)
    })
  }

  /** Does it once all is known that was done in the folder before. */
  function queue(folder: string, work: () => Promise<void>): Promise<void> {
    const done = (ending.get(folder) ?? Promise.resolve())
      .then(work)
      .catch((error) => log(`What was changed in ${folder} is not known: ${String(error)}`))
      .finally(() => {
        if (ending.get(folder) === done) ending.delete(folder)
      })
    ending.set(folder, done)
    return done
  }

  /**
   * Works out what calls have changed that are over. `since` is when it lay there as `before` has it; `others` are those of
   * the same program that were at work meanwhile.
   */
  async function settle(
    calls: readonly Running[],
    before: Snapshot | null,
    since = calls[0]!.record.began,
    others = (): Iterable<Running> => [],
  ) {
    const first = calls[0]!.record
    const draft = join(drafts, first.call)
    try {
      const found = await before?.compare(draft)
      const now = clock.now()
      const own = found ? await ownOf(first, found.files, since) : null
      const isKnown = own && !calls.some(({ isTooLate }) => isTooLate)
      const all = [...calls, ...others()].toSorted((a, b) => a.record.began - b.record.began)
      for (const call of all) {
        // The others too have lost sight of what they did so far.
        if (!isKnown) call.isTooLate = true
        else {
          const mine = own.filter((one) => ownerOf(one, calls, all) === call)
          const kept = await keep(call.record, mine)
          call.record = { ...kept, truncated: kept.truncated || found!.truncated }
        }
      }
      // A folder without a file bears no mark of who made it.
      const last = calls.at(-1)!
      if (isKnown && found?.beside) {
        last.record = { ...last.record, beside: joinBeside(last.record.beside ?? {}, found.beside) }
      }
      for (const { record } of calls) {
        // No moment at all is a mark of other tools.
        const ended = Math.max(now, record.began + 1)
        await save({ ...record, ended, files: isKnown ? joinSteps(record.files ?? []) : null })
      }
    } catch (error) {
      for (const other of others()) other.isTooLate = true
      for (const { record } of calls) {
        unkept(record)(error)
        await save({ ...record, ended: clock.now(), files: null }).catch(() => {})
      }
    } finally {
      for (const { record } of calls) running.delete(record.call)
      await before?.forget()
      await rm(draft, { recursive: true, force: true })
    }
  }

  /** Keeps the old files of a call, with what was seen of it before its end. */
  async function keep(call: CallRecord, own: readonly Own[]): Promise<CallRecord> {
    const seen = call.files ?? []
    const files = [...seen]
    // Each takes up some room, however small it is.
    let size = call.size + own.length
    let left = mostOfPatches
    for (const { difference, after } of own) {
      const { path, copy, wasLink, runs } = difference
      const revision = after?.revision ?? null
      if (seen.some((one) => one.path === path && one.after === revision)) continue
      const content = copy && (await readOrdinary(copy, Infinity))
      const before = content && (wasLink ? linkRevision(content.toString()) : sha256(content))
      // Somebody has only touched it.
      if (before && before === revision && runs === null) continue
      const name = files.length
      if (copy && content) {
        await copies.keep(call, name, { from: copy })
        size += content.length
      }
      const file = { ...describe(difference, after), before, kept: content ? name : null }
      const patch = cutPatch(difference.diff ?? after?.diff ?? null, Math.min(left, mostOfPatch))
      left -= patch.diff?.length ?? 0
      size += patch.diff?.length ?? 0
      files.push({ ...file, ...patch })
    }
    return { ...call, files, size }
  }

  return {
    prepare,
    makeWay,
    begin,
    end,
    /** Until it is known what was done in a folder so far. */
    settled: (folder: string) => ending.get(folder) ?? Promise.resolve(),
    isAtWork: (call: string) => running.has(call),

    /** Follows a program that works there in a turn, and doesn't wait before it begins a call. */
    async follow(turn: Omit<Call, 'call'>): Promise<Trail> {
      const { folder } = turn
      const trail = createTrail({
        clock,
        snapshot: () => snapshot(folder),
        note: (call, began, names) => note({ ...turn, call }, began, { names }).known,
        queue: (work) => queue(folder, work),
        settle,
        async acquit({ record }) {
          running.delete(record.call)
          await save({ ...record, ended: clock.now(), files: record.files ?? [] }).catch(unkept(record))
        },
        inTime,
      })
      await inTime(trail.renew())
      return trail
    },

    /** A tool has written a file. */
    async wrote(call: Call, { path, made, before, after, diff, added, removed }: Written) {
      const now = clock.now()
      const record = { ...call, began: now, ended: now, truncated: false }
      // A line break at the end of a file makes no other line, and an empty file has none.
      const isSame = before ? sha256(before) === after : before === null && !diff
      if (isSame) return save({ ...record, size: 0, files: [] }).catch(unkept(call))
      const isKept = before && (await copies.keep(call, 0, before).then(() => true, unkept(call)))
      const file: ChangedFile = {
        ...{ path, change: before === undefined ? 'added' : 'modified', added, removed, after },
        before: before ? sha256(before) : null,
        kept: isKept ? 0 : null,
        ...cutPatch(diff, mostOfPatch),
      }
      const size = diff.length + (isKept ? before.length : 0)
      await save({ ...record, size, files: [file], ...(made && { beside: { made: [`${made}/`] } }) }).catch(
        unkept(call),
      )
    },

    /** With its conversation goes all that was kept of it. */
    forget: (thread: string) =>
      copies.forget(thread).catch((error) => log(`What ${thread} has changed is still kept: ${String(error)}`)),

    /** Removes what is left of conversations that went while nobody looked. */
    async tidy() {
      for (const thread of await copies.threads()) {
        const isThere = store.read((sql) => sql.get('select id from threads where id = ?', thread))
        if (!isThere) await copies.forget(thread)
      }
    },
  }
}

const sha256 = (content: Buffer) => createHash('sha256').update(content).digest('hex')

const describe = (
  { path, change, added, removed, executable, mode, wasLink, runs, ignored }: Difference,
  after: { revision: string | null; added: number | null } | null,
) => ({
  ...{ path, change, after: after?.revision ?? null },
  added: change === 'added' ? (after?.added ?? null) : added,
  removed: change === 'added' ? 0 : removed,
  ...(executable && { executable: true as const }),
  ...(mode !== null && { mode }),
  ...(wasLink && { wasLink: true as const }),
  ...(runs !== null && { runs }),
  ...(ignored && { ignored: true as const }),
})
