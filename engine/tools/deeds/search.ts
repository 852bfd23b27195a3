import { createContext, Script } from 'node:vm'
import { everyFile } from '#engine/workspace/every.ts'
import type { Inside } from '#engine/workspace/paths.ts'
import { PathRefused } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { between } from './cut.ts'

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

export interface SearchNeeds {
  workspaces: Workspaces
  inside: Inside
  /** For one line. */
  pattern: RegExp
  /** A folder or a file; empty for everything. */
  path: string
  /** Which files to look into. */
  fits?: (path: string) => boolean
  signal: AbortSignal
}

const mostMatches = 500
const largestFile = 2 * 1024 * 1024
const atOnce = 32
const timeLimit = 10_000
/** So many letters are gone through without a break. */
const gathered = 1024 * 1024

/** The lines that a pattern fits, in the order of the files. */
export async function search({ workspaces, inside, pattern, path, fits, signal }: SearchNeeds): Promise<Found> {
  const listing = await filesIn(workspaces, inside, path, signal)
  const paths = fits ? listing.paths.filter(fits) : listing.paths
  const matches: Match[] = []
  const anywhere = new RegExp(pattern, `${pattern.flags}m`)
  const end = performance.now() + timeLimit
  let waiting: { path: string; text: string }[] = []
  let size = 0

  for (let at = 0; at < paths.length; at += atOnce) {
    signal.throwIfAborted()
    if (matches.length >= mostMatches || performance.now() > end) return { matches, truncated: true }
    const now = paths.slice(at, at + atOnce)
    const texts = await Promise.all(now.map((one) => textOf(inside, one)))
    for (const [n, text] of texts.entries()) {
      if (text === null) continue
      waiting.push({ path: now[n]!, text })
      size += text.length
    }
    if (size < gathered && at + atOnce < paths.length) continue
    matches.push(...within(() => waiting.flatMap((file) => matchesIn(file, pattern, anywhere))))
    waiting = []
    size = 0
  }
  return { matches: matches.slice(0, mostMatches), truncated: listing.truncated || matches.length > mostMatches }
}

/** What is left out of the usual list is there for who asks for that very place. */
async function filesIn({ git }: Workspaces, inside: Inside, path: string, signal: AbortSignal) {
  const place = await inside.find(path)
  const all = await everyFile(inside, git, { signal })
  if (!place.path) return all
  const paths = all.paths.filter((each) => each === place.path || each.startsWith(`${place.path}/`))
  if (paths.length) return { paths, truncated: all.truncated }
  const isFolder = await inside.list(place).then(
    () => true,
    () => false,
  )
  if (!isFolder) return { paths: [place.path], truncated: false }
  const inThere = await everyFile({ ...inside, root: place.real }, { files: async () => null }, { signal })
  return { ...inThere, paths: inThere.paths.map((each) => `${place.path}/${each}`) }
}

async function textOf(inside: Inside, path: string): Promise<string | null> {
  try {
    const { file, stats } = await inside.openFile(await inside.find(path))
    try {
      if (stats.size > largestFile) return null
      const bytes = await file.readFile()
      return bytes.subarray(0, 8000).includes(0) ? null : bytes.toString()
    } finally {
      await file.close()
    }
  } catch (error) {
    // Gone since it was listed, or not ours to read: the others still are.
    if (error instanceof PathRefused) return null
    throw error
  }
}

const longestLine = 300

function matchesIn({ path, text }: { path: string; text: string }, pattern: RegExp, anywhere: RegExp): Match[] {
  // Most files have nothing, and making lines of them takes the longest.
  if (!anywhere.test(text)) return []
  return text.split('\n').flatMap((whole, at) => {
    const line = whole.endsWith('\r') ? whole.slice(0, -1) : whole
    const found = pattern.exec(line)
    if (!found) return []
    // Of a file without lines, the place where it stands.
    const from = line.length > longestLine ? between(line, Math.max(0, found.index - 100)) : 0
    return [{ path, line: at + 1, text: line.slice(from, between(line, from + longestLine)) }]
  })
}

const guarded = createContext({ work: () => {} })
const run = new Script('work()')

/** A pattern can be made so that one line takes it years. Everybody else's work waits for as long as this takes. */
function within<Result>(work: () => Result): Result {
  guarded.work = work
  try {
    return run.runInContext(guarded, { timeout: 400 })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error
    throw new Error('This pattern takes too long. Make it simpler, or search in fewer files.')
  }
}
