/**
 * The companion's folder, in which another program believes what it reads. So nothing on the way to it may be a link or
 * somebody else's, and all of it is looked at again before and after each change.
 */
import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readSync,
  type Stats,
  unlinkSync,
} from 'node:fs'
import { dirname, isAbsolute, join, resolve } from 'node:path'

const { O_CREAT, O_DIRECTORY, O_EXCL, O_NOFOLLOW, O_RDONLY, O_WRONLY } = constants

/** Whoever holds it longer was killed: the work takes milliseconds. */
const staleAfterMs = 60_000

export const isSameFile = (one: Stats, other: Stats) => one.dev === other.dev && one.ino === other.ino

export const isUnchanged = (one: Stats, other: Stats) =>
  isSameFile(one, other) &&
  (['size', 'mtimeMs', 'ctimeMs', 'mode', 'uid', 'nlink'] as const).every((fact) => one[fact] === other[fact])

const isMine = ({ uid, mode }: Stats) => uid === process.getuid?.() && (mode & 0o077) === 0

export const isPrivateFile = (found: Stats) => isMine(found) && found.isFile() && found.nlink === 1

/** Nobody but this person and the system can put something else in the place of what lies in it. */
const isSafeAncestor = (found: Stats) =>
  found.isDirectory() &&
  [0, process.getuid?.()].includes(found.uid) &&
  ((found.mode & 0o022) === 0 || (found.mode & 0o1000) !== 0)

export function demand(holds: boolean, otherwise: string): asserts holds {
  if (!holds) throw new Error(otherwise)
}

export const look = (path: string) => lstatSync(path, { throwIfNoEntry: false })

/** A new file that only this person can read. Close it. */
export function createPrivateFile(path: string) {
  const handle = openSync(path, O_CREAT | O_EXCL | O_WRONLY | O_NOFOLLOW, 0o600)
  demand(isPrivateFile(fstatSync(handle)), 'Unsafe Chrome target state')
  return handle
}

/**
 * Does something in the folder while no other program does. `check` throws once a folder on the way is another than at
 * the beginning. Nothing here waits, so nothing of ours comes in between either.
 */
export function withPrivateTargetDirectory<Result>(
  named: string,
  work: (check: () => void, folder: string) => Result,
): Result {
  const isUsable = process.getuid !== undefined && isAbsolute(named) && !named.includes('\0')
  demand(isUsable, 'Private Chrome target publication unavailable')
  const folder = resolve(named)
  demand(dirname(folder) !== folder, 'Unsafe Chrome target directory')
  const opened: { path: string; handle: number }[] = []

  function check() {
    for (const { path, handle } of opened) {
      const [there, held] = [lstatSync(path), fstatSync(handle)]
      demand(isSafeAncestor(there) && isSafeAncestor(held), 'Unsafe Chrome target ancestor')
      demand(isSameFile(there, held), 'Chrome target directory changed')
      demand(path !== folder || isMine(held), 'Unsafe Chrome target state')
    }
  }

  try {
    for (const path of wayTo(folder)) {
      if (!look(path)) mkdirSync(path, { mode: 0o700 })
      opened.push({ path, handle: openSync(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW) })
      check()
    }
    const unlock = lock(join(folder, '.chrome-target.lock'))
    try {
      const result = work(check, folder)
      check()
      fsyncSync(opened.at(-1)!.handle)
      return result
    } finally {
      unlock()
    }
  } finally {
    for (const { handle } of opened.reverse()) closeSync(handle)
  }
}

/** From the root of the disk on. */
const wayTo = (folder: string): string[] =>
  dirname(folder) === folder ? [folder] : [...wayTo(dirname(folder)), folder]

function lock(path: string) {
  const left = look(path)
  if (left && isPrivateFile(left) && Date.now() - left.mtimeMs > staleAfterMs) unlinkSync(path)
  const handle = createPrivateFile(path)
  return () => {
    const mine = fstatSync(handle)
    closeSync(handle)
    const there = look(path)
    if (there && isSameFile(there, mine)) unlinkSync(path)
  }
}

/** The text of a private file, with what it was when it was read; null when there is none. */
export function readPrivateFile(path: string, limit: number): { text: string; found: Stats } | null {
  const there = look(path)
  if (!there) return null
  demand(isPrivateFile(there), 'Unsafe Chrome target state')
  const handle = openSync(path, O_RDONLY | O_NOFOLLOW)
  try {
    const found = fstatSync(handle)
    demand(isPrivateFile(found) && isSameFile(found, there) && found.size <= limit, 'Unsafe Chrome target file')
    const bytes = Buffer.alloc(limit + 1)
    const size = readSync(handle, bytes, 0, bytes.length, 0)
    const isWhole = size === found.size && isUnchanged(found, fstatSync(handle)) && isUnchanged(found, lstatSync(path))
    demand(isWhole, 'Chrome target file changed')
    return { text: new TextDecoder('utf-8', { fatal: true }).decode(bytes.subarray(0, size)), found }
  } finally {
    closeSync(handle)
  }
}
