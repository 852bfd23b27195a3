/** Whose a difference in a folder is: the call's, another one's, or the person's. */
import { lstat, readlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isInside } from '#engine/run/sandbox.ts'
import type { Store } from '#engine/store/store.ts'
import { leaderOf } from '#engine/threads/helpers.ts'
import { linkRevision } from '#engine/workspace/names.ts'
import { ruleFile, ruleHeading } from '#engine/workspace/ruleFile.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { Difference } from './differences.ts'
import { newFile } from './patches.ts'
import { type CallRecord, callsSince, isTold, jobsSince } from './records.ts'
import { largestFile } from './snapshots.ts'
import type { Running } from './trail.ts'

/** So many files are looked at together. */
const atOnce = 16
/** What a file system and a program tell of the time can differ by so much. */
const slack = 2000

export interface Own {
  difference: Difference
  after: After | null
}

interface After {
  /** When it was changed last. */
  changed: number
  revision: string | null
  diff: string | null
  added: number | null
}

interface OwnersNeeds {
  store: Store
  workspaces: Pick<Workspaces, 'enter' | 'files'>
}

export function createOwners({ store, workspaces }: OwnersNeeds) {
  /** Without what others are known to have written meanwhile. Null when nobody can tell whose the rest is. */
  async function ownOf(record: CallRecord, differences: Difference[], since: number) {
    const inside = await workspaces.enter(record.folder)
    const others = store.read((sql) => {
      const own = leaderOf(sql, record.thread)
      const calls = callsSince(sql, { ...record, began: since })
      return {
        // Conversations that work together count as one: what can't be told apart is theirs all the same.
        calls: calls.map((call) => ({ ...call, isTheirs: leaderOf(sql, call.thread) !== own })),
        jobs: jobsSince(sql, record.began),
      }
    })
    const isNear = (folder: string) => isInside(folder, record.folder) || isInside(record.folder, folder)
    const near = others.calls.filter(({ folder }) => isNear(folder))
    const known = new Set<string | null>()
    /** What other conversations have written: there is no telling what it was before ours went on with it. */
    const theirs = new Set<string>()
    for (const { thread, folder, files } of near) {
      for (const { path, change, after } of files ?? []) {
        known.add(stateOf(join(folder, path), change, after))
        if (thread !== record.thread) theirs.add(join(folder, path))
      }
    }
    // Between two calls the person may have written something.
    const oldest = since < record.began ? record.began - slack : 0
    const isKnown = ({ difference: { path, change }, after }: Own) =>
      (after && after.changed < oldest) ||
      known.has(stateOf(join(record.folder, path), change, after?.revision ?? null) ?? '')
    const own: Own[] = []
    // The next command waits for this.
    for (let at = 0; at < differences.length; at += atOnce) {
      const looking = differences.slice(at, at + atOnce).map(async (difference) => {
        const after = difference.change === 'deleted' ? null : await lookAt(inside, difference, oldest)
        return { difference, after }
      })
      own.push(...(await Promise.all(looking)).filter((one) => !isKnown(one)))
    }
    const isShared =
      others.jobs.some(isNear) ||
      own.some(({ difference }) => theirs.has(join(record.folder, difference.path))) ||
      near.some(
        ({ isTheirs, began, ended, files }) =>
          isTheirs && ended !== began && (ended === null || ended >= record.began || !files),
      )
    if (!isShared) return own
    // What programs write all day says nothing of who is at work here.
    return own.some(({ difference }) => isTold(difference)) ? null : []
  }

  /** A file as it lies there now. Of a new one all lines are added. */
  async function lookAt(
    inside: Awaited<ReturnType<Workspaces['enter']>>,
    { path, change }: Difference,
    oldest: number,
  ): Promise<After> {
    const nothing = { changed: Infinity, revision: null, diff: null, added: null }
    try {
      const stats = await lstat(join(inside.root, path))
      nothing.changed = stats.ctimeMs
      // What has come with its folder is as old as it was.
      let at = change === 'added' ? dirname(path) : '.'
      for (; at !== '.' && nothing.changed < oldest; at = dirname(at)) {
        const { ctimeMs, mtimeMs } = await lstat(join(inside.root, at))
        if (ctimeMs > mtimeMs) nothing.changed = ctimeMs
      }
      // What it leads to is a file of its own.
      if (stats.isSymbolicLink()) {
        return { ...nothing, revision: linkRevision(await readlink(join(inside.root, path))) }
      }
      if (!stats.isFile() || stats.size > largestFile) return nothing
      const file = await workspaces.files.read(inside, path)
      // We write it ourselves, right after the person has allowed the call.
      if (path === ruleFile && file.content.startsWith(ruleHeading)) return { ...nothing, changed: -Infinity }
      if (change !== 'added' || file.encoding !== 'utf-8') return { ...nothing, revision: file.revision }
      const { diff, added } = newFile(path, file.content)
      return { ...nothing, revision: file.revision, diff, added: file.truncated ? null : added }
    } catch {
      // It is gone already.
      return nothing
    }
  }

  return ownOf
}

/** The one that has changed a file: it names it, or was the last one to begin before that. `all` are in their order. */
export function ownerOf({ difference: { path }, after }: Own, calls: readonly Running[], all: readonly Running[]) {
  const last = calls.at(-1)!
  const changed = after?.changed ?? last.record.began
  const able = all.filter(({ names }) => !names.length || names.includes(path))
  return (
    calls.findLast(({ names }) => names.includes(path)) ??
    able.findLast(({ record }) => record.began <= changed) ??
    able[0] ??
    last
  )
}

/** By which a file is known again; null for large files, of which nobody knows what is in them. */
const stateOf = (path: string, change: Difference['change'], revision: string | null) =>
  revision || change === 'deleted' ? `${path} ${revision}` : null
