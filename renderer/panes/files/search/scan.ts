/** Searches the folder file by file, for what the host can't: expressions, whole words, only some of the files. */
import { folderExcludedByGlobs, type GlobFilters, pathPassesGlobs } from '#core/search/globs.ts'
import { searchIgnoredFolders } from '#core/search/lines.ts'
import { threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import type { EditorPlace } from '#renderer/panes/editor/place.ts'
import { fileName } from '#renderer/panes/files/tree/listing.ts'
import { createMatcher } from './matcher.ts'
import type { LineMatch, SearchPattern } from './pattern.ts'

export interface WorkspaceSearchMatch extends LineMatch {
  path: string
}

export interface Found {
  matches: WorkspaceSearchMatch[]
  /** There is more than is listed. */
  truncated: boolean
}

export type SearchPlace = Pick<EditorPlace, 'api' | 'workspace' | 'readThread' | 'threadFolder'>

interface Scan {
  place: SearchPlace
  pattern: SearchPattern
  filters: GlobFilters
  maxMatches: number
  signal: AbortSignal
}

const mostFiles = 1500
const mostEntries = 1000
const readers = 6
const mostBytes = 512 * 1024

/** Copies of the repository in which others work. */
const worktrees = '.ridavuz/worktrees'
/** In such a copy it is a file. */
const gitLink = '.git'

/** Null when the folder can't be read, or the expression finds no end. What a search says that was broken off means nothing. */
export async function scanWorkspaceText(scan: Scan): Promise<Found | null> {
  // Lists all paths before the first file is read, so the result can keep their order.
  const listed = await listFiles(scan)
  return listed && readFiles(scan, listed)
}

interface Listed {
  paths: string[]
  truncated: boolean
}

const askedOf = async ({ api, workspace, readThread }: SearchPlace) => ({
  scope: await threadScope(api, readThread),
  expectedWorkspace: workspace,
})

/** Those near the top come first. */
async function listFiles(scan: Scan): Promise<Listed | null> {
  const { place, filters, signal } = scan
  const { scope, expectedWorkspace } = await askedOf(place)
  const paths: string[] = []
  // The empty string is the root. Folders are pushed to the end while the loop below runs, and
  // for...of takes up what was added, so the walk goes level by level.
  const folders = ['']
  let truncated = false
  for (const folder of folders) {
    if (signal.aborted) break
    const query = { path: folder || null, limit: mostEntries, ...scope }
    const { body: listing } = await ask(place.api, 'GET /v1/workspace/files', { query, expectedWorkspace })
    // Only an unreadable root ends the search. A folder further down that can't be read is passed
    // over, and its siblings still count.
    if (!listing && folder === '') return null
    truncated ||= listing?.truncated === true
    for (const { path, kind } of listing?.entries ?? []) {
      const name = fileName(path)
      if (kind === 'directory') {
        const isIgnored = searchIgnoredFolders.has(name) || path === worktrees
        if (!isIgnored && !folderExcludedByGlobs(path, filters)) folders.push(path)
      } else if (kind === 'file' && name !== gitLink && pathPassesGlobs(path, filters)) paths.push(path)
      // Checked after each entry, so the list never grows past the limit.
      if (paths.length === mostFiles) return { paths, truncated: true }
    }
  }
  return { paths, truncated }
}

async function readFiles(scan: Scan, { paths, truncated }: Listed): Promise<Found | null> {
  const { place, pattern, maxMatches, signal } = scan
  const { scope, expectedWorkspace } = await askedOf(place)
  const matcher = createMatcher(pattern)
  // One slot for each path: the readers finish in any order, and flat() below still gives the
  // order of the listing.
  const found = paths.map((): WorkspaceSearchMatch[] => [])
  // Shared by all readers. No two take the same path, because there is no await between the check
  // of `next` and its increment.
  let [next, total, unread, isEndless] = [0, 0, 0, false]

  async function readOn() {
    // One more than is shown tells that there are more.
    while (next < paths.length && total <= maxMatches && !signal.aborted && !isEndless) {
      const at = next++
      const path = paths[at]!
      const query = { path, limit: mostBytes, ...scope }
      const told = await ask(place.api, 'GET /v1/workspace/files/read', { query, expectedWorkspace })
      if (signal.aborted) return
      if (told.kind !== 'done') unread++
      const file = told.body
      // A file without a named encoding counts as UTF-8; those with another one are skipped.
      if (!file || (file.encoding ?? 'utf-8') !== 'utf-8') continue
      // With 200 as the limit and 150 found, it asks for 51 at most. Readers that ask at the same
      // time may together find more, which the slice at the end cuts off. Once the total is past
      // the limit this is zero or less, and matchingLines stops at its first line.
      const matches = await matcher.match(file.content, maxMatches + 1 - total)
      if (!matches) isEndless = true
      found[at] = (matches ?? []).map((match) => ({ path, ...match }))
      total += found[at].length
    }
  }

  // Ends the thread at once, in the middle of an expression too. Questions still waiting get null,
  // so no reader hangs.
  signal.addEventListener('abort', matcher.end)
  await Promise.all(Array.from({ length: readers }, readOn))
  signal.removeEventListener('abort', matcher.end)
  matcher.end()
  // No files at all is an answer without matches; files of which not one could be read are a
  // failure.
  if (isEndless || (paths.length > 0 && unread === paths.length)) return null
  const matches = found.flat()
  return { matches: matches.slice(0, maxMatches), truncated: truncated || matches.length > maxMatches }
}
