import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { Clock } from '#core/clock.ts'
import type { SearchMatch, TextSearchResult } from '#core/records/files.ts'
import { folderExcludedByGlobs, pathPassesGlobs } from '#core/search/globs.ts'
import { clipMatchLine, searchIgnoredFolders } from '#core/search/lines.ts'
import { openOrdinary } from '#main/files/ordinary.ts'
import type { Search } from './query.ts'

const patienceMs = 3000
const largestFile = 512 * 1024
/** By so much of a file one sees whether it is a text. */
const firstBytes = 8192

/** Goes through the files by name, each folder after the files beside it. Null when it was stopped. */
export async function walkFolderSearch(
  search: Search,
  clock: Pick<Clock, 'elapsed'>,
): Promise<TextSearchResult | null> {
  const { root, filters, maxMatches, maxDepth, maxFiles, columnIn } = search
  const { signal } = search.options
  const end = clock.elapsed() + patienceMs
  const matches: SearchMatch[] = []
  const folders = [{ path: '', depth: 0 }]
  let files = 0
  let restedAt = clock.elapsed()

  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    const { path: place, depth } = folder
    const inner: typeof folders = []
    for (const entry of await entriesOf(join(root, place))) {
      if (signal?.aborted) return null
      if (clock.elapsed() > end) return { matches, truncated: true }
      const path = place ? `${place}/${entry.name}` : entry.name
      if (entry.isDirectory()) {
        const isOpen = depth < maxDepth && !searchIgnoredFolders.has(entry.name)
        if (isOpen && !folderExcludedByGlobs(path, filters)) inner.push({ path, depth: depth + 1 })
      }
      // A link may lead anywhere.
      if (!entry.isFile() || !pathPassesGlobs(path, filters)) continue
      if (files >= maxFiles) return { matches, truncated: true }
      files++
      if (files % 16 === 0 || clock.elapsed() - restedAt >= 4) {
        await setImmediate()
        restedAt = clock.elapsed()
      }
      const text = await readSmallTextFile(join(root, path), signal)
      for (const [at, line] of text?.split('\n').entries() ?? []) {
        const column = columnIn(line)
        if (column === 0) continue
        if (matches.length >= maxMatches) return { matches, truncated: true }
        matches.push({ path, line: at + 1, column, text: clipMatchLine(line) })
      }
    }
    folders.push(...inner.reverse())
  }
  return signal?.aborted ? null : { matches, truncated: false }
}

async function entriesOf(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries.sort((a, b) => a.name.localeCompare(b.name))
}

/** Null for what is empty, large, unreadable or no text. */
async function readSmallTextFile(path: string, signal: AbortSignal | undefined): Promise<string | null> {
  const opened = await openOrdinary(path, largestFile).catch(() => null)
  if (!opened) return null
  const { file, size } = opened
  try {
    if (size === 0) return null
    const bytes = Buffer.alloc(size)
    let read = 0
    while (read < size && !signal?.aborted) {
      const { bytesRead } = await file.read(bytes, read, read === 0 ? Math.min(size, firstBytes) : size - read)
      if (bytesRead === 0) break
      if (
        read < firstBytes &&
        bytes
          .subarray(read, read + bytesRead)
          .subarray(0, firstBytes - read)
          .includes(0)
      )
        return null
      read += bytesRead
    }
    return signal?.aborted ? null : bytes.toString('utf8', 0, read)
  } catch {
    return null
  } finally {
    await file.close().catch(() => {})
  }
}
