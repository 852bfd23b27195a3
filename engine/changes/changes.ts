/**
 * What each call of an agent has done to the files of its folder, worked out once, when it ends, and kept with the old
 * files. Only commands need their folder compared; a tool that writes a file says what it has written.
 */
import { createHash } from 'node:crypto'
import { readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import type { Written } from '#engine/agent/provider.ts'
import { isInside } from '#engine/run/sandbox.ts'
import type { Store } from '#engine/store/store.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { Copies } from './copies.ts'
import type { Difference } from './differences.ts'
import { type CallRecord, callsSince, type ChangedFile, jobsSince, saveCall, makeRoom } from './records.ts'
import { largestFile, type Snapshot } from './snapshots.ts'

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
/** So many files are looked at together. */
const atOnce = 16
/** Whoever wants to write in a folder waits no longer for what was done there before. */
const patience = 10_000

interface Running {
  record: CallRecord
  snapshot: Snapshot | null
  /** It has ended, and is being looked at. */
  isOver: boolean
  /** Others write there already, so nobody can tell any more what it has changed. */
  isTooLate: boolean
}

export function createChanges({ store, clock, workspaces, copies, snapshot, prepare, drafts, log }: ChangesNeeds) {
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

  /** To be called before anything is written in a folder. */
  async function makeWay(folder: string) {
    const last = ending.get(folder)
    if (!last) return
    const inTime = last.then(() => true)
    if (await Promise.race([inTime, pause(clock, patience).then(() => false)])) return
    for (const one of running.values()) if (one.isOver && one.record.folder === folder) one.isTooLate = true
  }

  /** Before a command runs. */
  async function begin(call: Call) {
    await makeWay(call.folder)
    const record = { ...call, began: clock.now(), ended: null, size: 0, files: null, truncated: false }
    running.set(call.call, { record, snapshot: await snapshot(call.folder), isOver: false, isTooLate: false })
    await save(record).catch(unkept(call))
  }

  /** An agent doesn't stop at what can't be kept of its work. */
  const unkept =
    ({ call }: Call) =>
    (error: unknown) =>
      log(`What ${call} changes is not kept: ${String(error)}`)

  /** After it, however it ended. Nobody needs to wait for that. */
  function end(call: string, delay = 0) {
    const known = running.get(call)
    if (!known) return
    known.isOver = true
    const { record } = known
    const { folder } = record
    const work = Promise.all([ending.get(folder), delay ? pause(clock, delay) : null])
      .then(() => compare(known))
      .catch((error) => {
        unkept(record)(error)
        return save({ ...record, ended: clock.now() }).catch(() => {})
      })
      .finally(() => {
        running.delete(call)
        if (ending.get(folder) === work) ending.delete(folder)
      })
    ending.set(folder, work)
  }

  async function compare(known: Running) {
    const { record, snapshot } = known
    const draft = join(drafts, record.call)
    try {
      const found = await snapshot?.compare(draft)
      // No moment at all is a mark of other tools.
      const ended = Math.max(clock.now(), record.began + 1)
      const own = found && (await ownOf(record, found.files))
      if (!found || !own || known.isTooLate) return await save({ ...record, ended })
      const files: ChangedFile[] = []
      // Each takes up some room, however small it is.
      let size = own.length
      let left = mostOfPatches
      for (const [at, { difference, after }] of own.entries()) {
        const { copy, isMode } = difference
        const content = copy && (await readFile(copy))
        const before = content ? sha256(content) : null
        // Somebody has only touched it.
        if (before && before === after?.revision && !isMode) continue
        if (copy && content) {
          await copies.keep(record, at, { from: copy })
          size += content.length
        }
        const file = { ...describe(difference, after), before, kept: content ? at : null }
        const patch = cutPatch(difference.diff ?? after?.diff ?? null, Math.min(left, mostOfPatch))
        left -= patch.diff?.length ?? 0
        size += patch.diff?.length ?? 0
        files.push({ ...file, ...patch })
      }
      await save({ ...record, ended, size, files, truncated: found.truncated })
    } finally {
      await snapshot?.forget()
      await rm(draft, { recursive: true, force: true })
    }
  }

  /** Without what others are known to have written meanwhile. Null when nobody can tell whose the rest is. */
  async function ownOf(record: CallRecord, differences: Difference[]) {
    const inside = await workspaces.enter(record.folder)
    const others = store.read((sql) => ({ calls: callsSince(sql, record), jobs: jobsSince(sql, record.began) }))
    const isNear = (folder: string) => isInside(folder, record.folder) || isInside(record.folder, folder)
    const near = others.calls.filter(({ folder }) => isNear(folder))
    const known = new Set(
      near.flatMap(({ folder, files }) => (files ?? []).map(({ path, after }) => `${join(folder, path)} ${after}`)),
    )
    const isKnown = ({ difference, after }: Own) =>
      known.has(`${join(record.folder, difference.path)} ${after?.revision ?? null}`)
    const own: Own[] = []
    // The next command waits for this.
    for (let at = 0; at < differences.length; at += atOnce) {
      const looking = differences.slice(at, at + atOnce).map(async (difference) => {
        const after = difference.change === 'deleted' ? null : await lookAt(inside, difference)
        return { difference, after }
      })
      own.push(...(await Promise.all(looking)).filter((one) => !isKnown(one)))
    }
    if (!own.length) return own
    const isShared =
      others.jobs.some(isNear) || near.some(({ thread, began, ended }) => thread !== record.thread && ended !== began)
    return isShared ? null : own
  }

  interface Own {
    difference: Difference
    after: After | null
  }

  interface After {
    revision: string | null
    diff: string | null
    added: number | null
  }

  /** A file as it lies there now. Of a new one all lines are added. */
  async function lookAt(
    inside: Awaited<ReturnType<Workspaces['enter']>>,
    { path, change }: Difference,
  ): Promise<After> {
    const nothing = { revision: null, diff: null, added: null }
    try {
      if ((await stat(join(inside.root, path))).size > largestFile) return nothing
      const file = await workspaces.files.read(inside, path)
      if (change !== 'added' || file.encoding !== 'utf-8') return { ...nothing, revision: file.revision }
      const { diff, added } = newFile(path, file.content)
      return { revision: file.revision, diff, added: file.truncated ? null : added }
    } catch {
      // A link that leads elsewhere, or a file that is gone already.
      return nothing
    }
  }

  return {
    prepare,
    makeWay,
    begin,
    end,
    /** Until it is known what was done in a folder so far. */
    settled: (folder: string) => ending.get(folder) ?? Promise.resolve(),
    isAtWork: (call: string) => running.has(call),

    /** A tool has written a file. */
    async wrote(call: Call, { path, before, after, diff, added, removed }: Written) {
      const now = clock.now()
      if (!diff)
        return save({ ...call, began: now, ended: now, size: 0, files: [], truncated: false }).catch(unkept(call))
      const isKept = before && (await copies.keep(call, 0, before).then(() => true, unkept(call)))
      const file: ChangedFile = {
        ...{ path, change: before === undefined ? 'added' : 'modified', added, removed, after },
        before: before ? sha256(before) : null,
        kept: isKept ? 0 : null,
        ...cutPatch(diff, mostOfPatch),
      }
      const size = diff.length + (isKept ? before.length : 0)
      await save({ ...call, began: now, ended: now, size, files: [file], truncated: false }).catch(unkept(call))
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
  { path, change, added, removed, executable }: Difference,
  after: { revision: string | null; added: number | null } | null,
) => ({
  ...{ path, change, after: after?.revision ?? null },
  added: change === 'added' ? (after?.added ?? null) : added,
  removed: change === 'added' ? 0 : removed,
  ...(executable && { executable: true as const }),
})

/** Up to the end of a line, with the mark that there is more. */
function cutPatch(diff: string | null, most: number): Pick<ChangedFile, 'diff' | 'cut'> {
  if (!diff || diff.length <= most) return { diff }
  return { diff: diff.slice(0, diff.lastIndexOf('\n', most) + 1) || null, cut: true }
}

function newFile(path: string, text: string) {
  const lines = text.split('\n')
  const isOpen = lines.at(-1) !== ''
  if (!isOpen) lines.pop()
  if (!lines.length) return { diff: null, added: 0 }
  const head = `diff --git a/${path} b/${path}\nnew file mode 100644\n--- /dev/null\n+++ b/${path}\n`
  const end = isOpen ? '\\ No newline at end of file\n' : ''
  const body = lines.map((line) => `+${line}\n`).join('')
  return { diff: `${head}@@ -0,0 +1,${lines.length} @@\n${body}${end}`, added: lines.length }
}
