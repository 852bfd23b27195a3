/** Everything that lies in a folder, as far as it is the person's own work. */
import { join } from 'node:path'
import type { Git } from './git.ts'
import type { Inside, Place } from './paths.ts'

/** Made by programs, and so large that nobody looks for anything in there. */
const skipped = new Set([
  '.git',
  'node_modules',
  'target',
  'dist',
  'out',
  '.next',
  'build',
  '.venv',
  '__pycache__',
  '.turbo',
  '.cache',
])

export interface Listing {
  /** From the folder, with "/". */
  paths: string[]
  /** There are more. */
  truncated: boolean
}

export const mostFiles = 50_000

export interface EveryFileOptions {
  signal?: AbortSignal
  /** Where git knows nothing, looking ends after so long. */
  timeLimit?: number
}

/** By what git knows where it can tell, else by looking; then links aren't followed, and hidden folders come last. */
export async function everyFile(
  inside: Pick<Inside, 'root' | 'list'>,
  git: Pick<Git, 'files'>,
  options: EveryFileOptions = {},
): Promise<Listing> {
  const { signal, timeLimit = 5000 } = options
  const known = await git.files(inside.root)
  if (known) return { paths: known.slice(0, mostFiles), truncated: known.length > mostFiles }
  const end = performance.now() + timeLimit
  const paths: string[] = []
  const visible: Place[] = [{ real: inside.root, path: '' }]
  const hidden: Place[] = []

  async function look(folder: Place) {
    signal?.throwIfAborted()
    const entries = performance.now() > end ? [] : await inside.list(folder).catch(() => [])
    return entries
      .sort((a, b) => (a.name < b.name ? -1 : 1))
      .map((entry) => ({
        entry,
        place: { real: join(folder.real, entry.name), path: `${folder.path && `${folder.path}/`}${entry.name}` },
      }))
  }

  while (visible.length || hidden.length) {
    if (paths.length >= mostFiles || performance.now() > end) {
      return { paths: paths.slice(0, mostFiles), truncated: true }
    }
    const found = await Promise.all((visible.length ? visible : hidden).splice(0, 16).map(look))
    for (const { entry, place } of found.flat()) {
      if (entry.isFile()) paths.push(place.path)
      else if (entry.isDirectory() && !skipped.has(entry.name)) {
        if (entry.name.startsWith('.')) hidden.push(place)
        else visible.push(place)
      }
    }
  }
  return { paths, truncated: false }
}

interface Fitting {
  path: string
  rank: number
}

const bestFirst = (a: Fitting, b: Fitting) =>
  a.rank - b.rank || a.path.length - b.path.length || (a.path < b.path ? -1 : 1)

/** The paths that fit a few letters, best first: a name that begins with them, then one that holds them, then the rest. */
export function bestPaths(paths: readonly string[], query: string, limit: number): string[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (!words.length || limit < 1) return []
  let found: Fitting[] = []
  /** The last of the best so far. One letter fits nearly everything, and most of it needn't be put in order. */
  let last: Fitting | undefined
  for (const path of paths) {
    const text = path.toLowerCase()
    let rank = 0
    for (const word of words) rank += rankOf(text, word)
    const fitting = { path, rank }
    if (rank === Number.POSITIVE_INFINITY || (last && bestFirst(last, fitting) < 0)) continue
    found.push(fitting)
    if (found.length < 8 * limit) continue
    found = found.sort(bestFirst).slice(0, limit)
    last = found.at(-1)
  }
  return found
    .sort(bestFirst)
    .slice(0, limit)
    .map(({ path }) => path)
}

function rankOf(path: string, word: string): number {
  const name = path.slice(path.lastIndexOf('/') + 1)
  if (name === word || path === word) return 0
  if (name.startsWith(word)) return 1
  if (name.includes(word)) return 2
  if (path.includes(word)) return 3
  let at = -1
  for (const letter of word) {
    at = path.indexOf(letter, at + 1)
    if (at < 0) return Number.POSITIVE_INFINITY
  }
  return 4
}
