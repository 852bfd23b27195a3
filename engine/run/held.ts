/**
 * Between finding a path and mounting it, a command that still runs can put a link in its place. So the sandbox gets what
 * was found as open files.
 */
import { closeSync, openSync, readlinkSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

/** What shows in a sandbox, held until its program has begun. */
export interface Held {
  arguments: string[]
  /** Where the files have to show. */
  places: readonly string[]
  /** For the program, from its fd `firstHeld` on. */
  files: readonly number[]
  release(): void
}

/** Those before are its streams, and the one by which it is kept. */
const firstHeld = 4
/** Opens a place without reading it: Linux' `O_PATH`, which Node has no name for. */
const justPlace = 0o10000000

/** `given`: the arguments of the program that makes the sandbox. */
export function hold(given: readonly string[]): Held {
  const files: number[] = []
  const places: string[] = []
  const held = [...given]
  for (const [at, option] of given.entries()) {
    const [place, there] = given.slice(at + 1, at + 3)
    if (!/^--(ro-)?bind$/.test(option) || place !== there || place === '/') continue
    const file = openAt(place!)
    if (file === null) {
      // It isn't there any more, and the sandbox says so.
      held[at + 1] = ''
      continue
    }
    held[at] = `${option}-fd`
    held[at + 1] = String(firstHeld + files.length)
    files.push(file)
    places.push(place!)
  }
  return { arguments: held, places, files, release: () => files.splice(0).forEach((file) => void closeSync(file)) }
}

/** Null where something else lies there by now, or a link on the way. */
function openAt(place: string): number | null {
  let file: number | null = null
  try {
    file = openSync(place, justPlace)
    if (readlinkSync(`/proc/self/fd/${file}`) === place) return file
  } catch {}
  if (file !== null) closeSync(file)
  return null
}

/** Does something with a path, so that no link on the way to it counts. Nothing happens where there is one. */
export function withoutLinks(path: string, work: (path: string) => void) {
  const around = openAt(dirname(path))
  if (around === null) return
  try {
    work(join(`/proc/self/fd/${around}`, basename(path)))
  } finally {
    closeSync(around)
  }
}
