/*
 * Finds the lines that hold a text, whatever its case, in the files of a workspace. The listing is
 * made first and narrowed to one folder or file. Several loops then read it side by side, sharing
 * a cursor, a running count and a deadline. Matches are kept under the index of their file and
 * sorted at the end, so their order is that of the listing and not of the reads.
 */
import { everyFile } from '#engine/workspace/every.ts'
import type { Inside } from '#engine/workspace/paths.ts'
import { PathRefused } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'

export interface Match {
  path: string
  line: number
  text: string
}

export interface Found {
  matches: Match[]
  /** There was more to read, or more to find. */
  truncated: boolean
}

interface SearchNeeds {
  workspaces: Workspaces
  inside: Inside
  text: string
  /** A folder or a file; empty for everything. */
  path: string
  signal: AbortSignal
}

const mostMatches = 500
const largestFile = 2 * 1024 * 1024
const readers = 8
const timeLimit = 10_000

/** Lines that hold a text, whatever its case, in the order of the files. */
export async function search({ workspaces, inside, text, path, signal }: SearchNeeds): Promise<Found> {
  const listing = await everyFile(inside, workspaces.git, { signal })
  const place = path ? (await inside.find(path)).path : ''
  // The slash keeps `src` from taking in `src2/a.ts`, and the equality lets a single file through.
  const paths = listing.paths.filter((each) => !place || each === place || each.startsWith(`${place}/`))
  const wanted = text.toLowerCase()
  const found = new Map<number, Match[]>()
  const end = performance.now() + timeLimit
  let truncated = listing.truncated
  let count = 0
  let at = 0

  async function readOn() {
    while (at < paths.length) {
      signal.throwIfAborted()
      // Looked at between files only: a read under way still finishes, so the count can pass the
      // limit until the slice at the end.
      if (count >= mostMatches || performance.now() > end) {
        truncated = true
        return
      }
      // Nothing is awaited between the check of `at` and this step, so no two readers take the
      // same file.
      const own = at++
      const matches = await matchesIn(inside, paths[own]!, wanted)
      if (matches.length) found.set(own, matches)
      count += matches.length
    }
  }

  await Promise.all(Array.from({ length: readers }, readOn))
  const matches = [...found].sort(([a], [b]) => a - b).flatMap(([, own]) => own)
  return { matches: matches.slice(0, mostMatches), truncated: truncated || matches.length > mostMatches }
}

async function matchesIn(inside: Inside, path: string, wanted: string): Promise<Match[]> {
  let bytes: Buffer
  try {
    const { file, stats } = await inside.openFile(await inside.find(path))
    try {
      if (stats.size > largestFile) return []
      bytes = await file.readFile()
    } finally {
      await file.close()
    }
  } catch (error) {
    // Gone since it was listed, or not ours to read: the others still are.
    if (error instanceof PathRefused) return []
    throw error
  }
  // A zero byte near the beginning counts as a sign that this isn't text.
  if (bytes.subarray(0, 8000).includes(0)) return []
  const text = bytes.toString()
  if (!text.toLowerCase().includes(wanted)) return []
  return text
    .split('\n')
    .flatMap((line, at) =>
      line.toLowerCase().includes(wanted) ? [{ path, line: at + 1, text: line.slice(0, 300) }] : [],
    )
}
