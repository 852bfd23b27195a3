/**
 * Whether anything in a folder has changed since git has looked at it, told by the marks of its files and folders. Most calls
 * change nothing, and to start git for that takes much longer than the call.
 */
import { lstatSync, type Stats } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { OwnGit } from './ownGit.ts'

/** Some file systems count time in such steps: what is younger could change once more, and keep its mark. */
const freshMs = 2000
/** With more of them git is as quick. */
const mostPlaces = 5000
/** Then others have their turn. */
const atOnce = 200

export const markOf = ({ size, mtimeMs, ctimeMs, ino }: Pick<Stats, 'size' | 'mtimeMs' | 'ctimeMs' | 'ino'>) =>
  [size, mtimeMs, ctimeMs, ino].join(':')

/**
 * Tells whether all is as it was when git began to look, at `since`. What changes while the marks are taken is younger than
 * that, so nobody has to wait for them. What git ignores doesn't count, but for `watched` files and folders among it.
 */
export function createUnchanged(
  { folder }: Pick<OwnGit, 'folder'>,
  since: number,
  isIgnored: (name: string) => boolean,
  watched: readonly string[] = [],
): () => Promise<boolean> {
  const marks = takeMarks(folder, since - freshMs, isIgnored, watched).catch(() => null)
  return async () => {
    let at = 0
    for (const [path, mark] of (await marks) ?? []) {
      const stats = lstatSync(path, { throwIfNoEntry: false })
      if (!stats || markOf(stats) !== mark) return false
      if (++at % atOnce === 0) await setImmediate()
    }
    return at > 0
  }
}

/** Null where something is too young, or there is too much. */
async function takeMarks(
  folder: string,
  youngest: number,
  isIgnored: (name: string) => boolean,
  watched: readonly string[],
): Promise<Map<string, string> | null> {
  const places = await placesIn(folder, isIgnored)
  if (!places) return null
  for (const place of watched) places.add(place)
  const marks = new Map<string, string>()
  for (const place of places) {
    const path = join(folder, place)
    const stats = lstatSync(path)
    if (stats.ctimeMs > youngest) return null
    marks.set(path, markOf(stats))
    if (marks.size % atOnce === 0) await setImmediate()
  }
  return marks
}

/** Files, and folders with a "/" at the end: where the mark of one is the same, nothing has come there or gone. */
async function placesIn(folder: string, isIgnored: (name: string) => boolean): Promise<Set<string> | null> {
  const places = new Set([''])
  for (const place of places) {
    if (places.size > mostPlaces) return null
    if (place && !place.endsWith('/')) continue
    for (const entry of await readdir(join(folder, place), { withFileTypes: true })) {
      const name = `${place}${entry.name}${entry.isDirectory() ? '/' : ''}`
      if (entry.name !== '.git' && !isIgnored(name)) places.add(name)
    }
  }
  return places
}
