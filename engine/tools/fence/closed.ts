/** Finds what some rules cover, where it lies now: a sandbox can only shut places that it knows by name. */
import { existsSync, readFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { type Globs, namesOf, type Way } from './globs.ts'

export interface LookOptions {
  signal: AbortSignal
  /** How many folders deep; all by itself. */
  depth?: number
  /** Folders to stay out of. */
  except?: ReadonlySet<string>
}

const atOnce = 16
const timeLimit = 30_000
/** Git keeps branches in there, whose names are no files of anybody. */
const skipped = new Set(['.git'])
/** At the root of the disk: no files at all. */
const unreal = new Set(['/proc', '/sys', '/dev'])

/** Answers the outermost places only: with them goes whatever lies in there. */
export async function findCovered(
  root: string,
  globs: Globs,
  { signal, depth = Number.POSITIVE_INFINITY, except = unreal }: LookOptions,
) {
  const found: string[] = []
  let way: Way = globs.start
  for (const name of namesOf(root)) {
    const next = globs.step(way, name)
    if (next === 'covered') return [root]
    way = next
  }
  const end = performance.now() + timeLimit
  const folders = [{ path: root, way, depth }]
  while (folders.length) {
    signal.throwIfAborted()
    if (performance.now() > end) {
      throw new Error('This folder holds so much that it can’t be made sure which of its files are off limits.')
    }
    const now = folders.splice(-atOnce)
    const listed = await Promise.all(now.map(({ path }) => readdir(path, { withFileTypes: true }).catch(() => [])))
    for (const [n, entries] of listed.entries()) {
      const folder = now[n]!
      for (const entry of entries) {
        const path = join(folder.path, entry.name)
        const next = globs.step(folder.way, entry.name)
        if (next === 'covered') found.push(path)
        else if (entry.isDirectory() && folder.depth > 1 && !skipped.has(entry.name) && !except.has(path)) {
          folders.push({ path, way: next, depth: folder.depth - 1 })
        }
      }
    }
  }
  return found
}

/** Other disks, some of them on other computers: one that doesn't answer would hold up the Engine for ever. */
export function mountedPlaces(): ReadonlySet<string> {
  const file = '/proc/self/mountinfo'
  const mounts = existsSync(file) ? readFileSync(file, 'utf8') : ''
  const places = mounts.split('\n').map((line) => line.split(' ')[4] ?? '')
  return new Set(
    places.map((place) => place.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8)))),
  )
}

export { foldersAround } from '#engine/run/sandbox.ts'
