/** How a folder lies before a command runs there, and what is different afterwards. */
import { randomUUID } from 'node:crypto'
import { access, constants, copyFile, lstat, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import { portionsOf } from '#engine/workspace/portions.ts'
import { type Differences, readDifferences } from './differences.ts'
import { allRoom, type LeftOut, lookAtLeftOut, type Room } from './leftOut.ts'
import { createUnchanged, markOf } from './marks.ts'
import { namesIn, openOwnGit, type OwnGit, type OwnGitNeeds } from './ownGit.ts'

/** Larger files are listed, and that is all. */
export const largestFile = 10 * 1024 * 1024
/** A folder outside of any repository has to be read whole, once. */
const mostFiles = 20_000
const mostBytes = 200 * 1024 * 1024
/** What git keeps of changed files is thrown away from time to time. */
const mostWritten = 300 * 1024 * 1024
/** Nobody waits longer for a command to begin. */
const patience = 2000
const longestList = 10_000
/** Git knows no others. */
const usualModes = [0o644, 0o755]
/** What was too much once is left alone for so long. */
const restAfter = 10 * 60_000

export interface Snapshot {
  /** What differs now. Old files are copied to `copies`. Null where nobody can tell. */
  compare(copies: string): Promise<Differences | null>
  forget(): Promise<void>
  /** So much is kept of changed files that it should be thrown away. That takes a moment in which nobody has a snapshot. */
  isFull(): boolean
}

/** How a folder lay when git looked at it. */
interface Noted {
  /** Files that the index doesn't hold as they are, with their marks. */
  unkept: Map<string, string>
  leftOut: LeftOut | null
  /** Files that git ignores, and the index holds all the same. */
  ignored: ReadonlySet<string>
  /** The rights of files that would come back with others. */
  modes: ReadonlyMap<string, number>
  /** Whether it still does, as far as that can be told without git. */
  isUnchanged(): Promise<boolean>
}

interface Place {
  git: Promise<OwnGit | null>
  /** The last of those that note something there. */
  turn: Promise<unknown>
  /** What the index holds now. */
  noted: Noted | null
  ignored: Set<string>
  /** For more of them. */
  room: Readonly<Room>
  modes: Map<string, number>
  /** It has taken longer than anybody waits, and isn't done. */
  isLate: boolean
  written: number
  /** Snapshots that somebody still has, or waits for. */
  open: number
  restsUntil: number
}

export function createSnapshots(needs: Omit<OwnGitNeeds, 'largestFile'> & { clock: Clock }) {
  const { clock } = needs
  const places = new Map<string, Place>()

  /** Brings the index up to what lies there. */
  async function note(git: OwnGit, place: Place): Promise<Noted | 'too much' | 'failed'> {
    const began = Date.now()
    const limits = { outputLimit: 4 * 1024 * 1024, timeLimit: longestList }
    const [leftOut, ...lists] = await Promise.all([
      lookAtLeftOut(git, git.index, place.room),
      git.ask(['diff-files', '--name-only', '-z', '--ignore-submodules=all', '--relative', '--', '.'], limits),
      git.ask(['ls-files', '-z', '-o', '--exclude-standard'], limits),
    ])
    if (!lists.every((list) => list?.isWhole)) return 'too much'
    const names = [...namesIn(Buffer.concat(lists.map((list) => list!.output))), ...(leftOut?.small ?? [])]
    if (names.length > mostFiles) return 'too much'
    for (const name of leftOut?.small ?? []) place.ignored.add(name)
    if (leftOut) place.room = leftOut.room
    const unkept = new Map(leftOut?.large)
    let bytes = 0
    for (const name of names) {
      const path = join(git.folder, name)
      const stats = await lstat(path).catch(() => null)
      const mode = stats?.isFile() ? stats.mode & 0o777 : null
      if (mode === null || usualModes.includes(mode)) place.modes.delete(name)
      else place.modes.set(name, mode)
      const isClosed =
        stats?.isFile() &&
        (await access(path, constants.R_OK).then(
          () => false,
          () => true,
        ))
      if (stats && (isClosed || stats.size > largestFile)) unkept.set(name, markOf(stats))
      else bytes += stats?.size ?? 0
    }
    if (bytes > mostBytes) return 'too much'
    place.written += bytes
    for (const some of portionsOf(names.filter((name) => !unkept.has(name)))) {
      if (!(await git.ask(['update-index', '--add', '--remove', '--replace', '--', ...some]))) return 'failed'
    }
    // What has just been changed is soon changed again.
    const isQuiet = names.every((name) => unkept.has(name))
    return {
      ...{ unkept, leftOut, ignored: new Set(place.ignored), modes: new Map(place.modes) },
      isUnchanged:
        isQuiet && leftOut
          ? createUnchanged(git, began, leftOut.ignored.has, [...leftOut.large.keys(), ...leftOut.entered])
          : async () => false,
    }
  }

  async function take(place: Place): Promise<Snapshot | null> {
    const git = await place.git
    const known = place.noted
    place.noted = null
    const noted = (await known?.isUnchanged()) ? known! : git ? await note(git, place) : 'failed'
    if (noted === 'too much') place.restsUntil = clock.elapsed() + restAfter
    // It is begun anew, once nobody needs what is there.
    if (noted === 'failed') place.written = Infinity
    if (!git || typeof noted === 'string') return null
    place.noted = noted
    const { unkept, isUnchanged } = noted
    const index = `${git.index}-${randomUUID()}`
    await copyFile(git.index, index)
    const isNew = async (name: string) => {
      const before = unkept.get(name)
      const stats = before && (await lstat(join(git.folder, name)).catch(() => null))
      return !stats || markOf(stats) !== before
    }
    return {
      async compare(copies) {
        // Without it git takes every file for a new one.
        await access(index)
        if (await isUnchanged()) return { files: [], truncated: false }
        return readDifferences({ git, index, copies, isNew, before: noted, largestFile })
      },
      async forget() {
        place.open--
        await rm(index, { force: true })
      },
      isFull: () => place.written > mostWritten,
    }
  }

  function placeOf(folder: string): Place {
    let place = places.get(folder)
    if (!place || (place.written > mostWritten && !place.open)) {
      const git = openOwnGit({ ...needs, largestFile }, folder).catch(() => null)
      const nothing = { noted: null, ignored: new Set<string>(), room: allRoom, modes: new Map<string, number>() }
      place = { git, turn: Promise.resolve(), ...nothing, isLate: false, restsUntil: 0, written: 0, open: 0 }
      places.set(folder, place)
    }
    return place
  }

  /** Null where there is too much to compare, or it takes too long. */
  async function snapshot(folder: string): Promise<Snapshot | null> {
    const place = placeOf(folder)
    if (place.isLate || clock.elapsed() < place.restsUntil) return null
    place.open++
    const taking = place.turn.then(() => take(place)).catch(() => null)
    place.turn = taking
    const late = new AbortController()
    const tooLate = pause(clock, patience).then(() => {
      late.abort()
      return null
    })
    void taking.then((taken) => {
      place.isLate = false
      if (!taken) place.open--
      else if (late.signal.aborted) void taken.forget()
    })
    const taken = await Promise.race([taking.then((taken) => ({ taken })), tooLate])
    // The work goes on: the next one finds most of it done.
    if (!taken) place.isLate = true
    return taken?.taken ?? null
  }

  return {
    snapshot,
    /** So that the first command in a folder doesn't have to wait for it. */
    async prepare(folder: string) {
      if (!places.has(folder)) await (await snapshot(folder))?.forget()
    },
  }
}
