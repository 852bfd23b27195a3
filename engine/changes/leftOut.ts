/**
 * What git doesn't tell of a folder, noted before a command runs there: files that it ignores, and folders without a file.
 * Somebody may have made them by hand. Small files are kept like any other; of the rest it is known when they go.
 */
import { lstatSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { findOwnIgnored, listIgnored, readIgnored } from '#engine/workspace/ignored.ts'
import { markOf } from './marks.ts'
import type { OwnGit } from './ownGit.ts'

/** Programs write into some of them all day: were those large, each command would have them copied. */
const largestKept = 1024 * 1024
const mostFolders = 2000
const mostLost = 100
/** There can be 100,000 names. */
const longestList = 16 * 1024 * 1024

/** For what can be kept of it, all in all. */
export interface Room {
  files: number
  bytes: number
}

export const allRoom: Readonly<Room> = { files: 300, bytes: 20 * 1024 * 1024 }

export interface LeftOut {
  ignored: Ignored
  /** Files among it that can be kept. */
  small: string[]
  /** What is left once they are. */
  room: Room
  /** Too large for that, with their marks. */
  large: Map<string, string>
  /** Ignored folders that were looked into. */
  entered: readonly string[]
  /** What is in there and nobody has looked at: it had no room, or tools make it anew. */
  rest: Set<string>
  /** Folders without a file that the index knows. Null where there are too many. */
  folders: ReadonlySet<string> | null
}

/** All that is ignored and the index doesn't know, as git lists it: folders as a whole, with a "/" at the end. */
export interface Ignored {
  list: Buffer
  names: readonly string[]
  has(name: string): boolean
}

const lastIgnored = new WeakMap<OwnGit, Ignored>()

/** Of many names most stay the same, and to read them takes longer than git does. */
function ignoredIn(git: OwnGit, list: Buffer): Ignored {
  const last = lastIgnored.get(git)
  if (last?.list.equals(list)) return last
  const names = readIgnored(list)
  let all: Set<string> | null = null
  const ignored = { list, names, has: (name: string) => (all ??= new Set(names)).has(name) }
  lastIgnored.set(git, ignored)
  return ignored
}

/** There are few, and to wait for each takes far longer than to look. */
function statOf(git: OwnGit, name: string) {
  try {
    return lstatSync(join(git.folder, name), { throwIfNoEntry: false }) ?? null
  } catch {
    return null
  }
}

/** Null where nobody can tell. */
export async function lookAtLeftOut(git: OwnGit, index = git.index, given = allRoom): Promise<LeftOut | null> {
  const [listed, others] = await Promise.all([
    git.ask(listIgnored, { index, outputLimit: longestList }),
    git.ask(['ls-files', '-z', '-o', '--directory', '--exclude-standard'], { index }),
  ])
  if (!listed?.isWhole) return null
  const ignored = ignoredIn(git, listed.output)
  const { files, entered, skipped } = await findOwnIgnored(git.folder, ignored.names, given.files)
  const room = { ...given }
  const found: LeftOut = { ignored, small: [], room, large: new Map(), entered, rest: new Set(skipped), folders: null }
  for (const name of files) {
    const one = statOf(git, name)
    if (git.isClosed(name)) continue
    if (!one?.isFile() && !one?.isSymbolicLink()) found.rest.add(name)
    else if (one.size > largestKept) found.large.set(name, markOf(one))
    else if (one.size > room.bytes) found.rest.add(name)
    else {
      room.bytes -= one.size
      room.files--
      found.small.push(name)
    }
  }
  if (others?.isWhole) found.folders = await foldersIn(git, [...namesOf(others.output), ...entered], ignored)
  return found
}

const namesOf = (output: Buffer) => output.toString().split('\0').filter(Boolean)

/** With those inside them, but for ignored ones and other repositories. */
async function foldersIn(git: OwnGit, names: readonly string[], ignored: Ignored) {
  const folders = new Set(names.filter((name) => name.endsWith('/')))
  for (const folder of folders) {
    if (folders.size > mostFolders) return null
    const entries = await readdir(join(git.folder, folder), { withFileTypes: true }).catch(() => [])
    const inner = entries.filter((entry) => entry.isDirectory()).map(({ name }) => `${folder}${name}/`)
    if (entries.some(({ name }) => name === '.git')) folders.delete(folder)
    else for (const name of inner) if (!ignored.has(name)) folders.add(name)
  }
  return folders
}

/** Tells of a name whether nobody has looked at what it stands for. */
function createIsRest({ ignored, small, large, entered, rest }: LeftOut) {
  const known = new Set([...small, ...large.keys(), ...entered])
  return (name: string) => rest.has(name) || (!known.has(name) && ignored.has(name))
}

/** Tells whether a file lay there before, though nobody has looked at it. */
export function createWasThere(leftOut: LeftOut): (path: string) => boolean {
  const isRest = createIsRest(leftOut)
  return (path) => {
    let isIn = isRest(path)
    for (let end = path.length; !isIn && (end = path.lastIndexOf('/', end - 1)) > 0; ) {
      isIn = isRest(path.slice(0, end + 1))
    }
    return isIn
  }
}

/** What nobody has kept and is gone, as much as it makes sense to name. */
export function findLost(git: OwnGit, before: LeftOut, now: LeftOut): string[] {
  if (before.ignored === now.ignored) return []
  const isRest = createIsRest(before)
  const missing: string[] = []
  for (const names of [before.ignored.names, before.rest]) {
    for (const name of names) {
      if (missing.length < mostLost && !now.ignored.has(name) && isRest(name)) missing.push(name)
    }
  }
  return missing.filter((name) => !statOf(git, name))
}
