/*
 * Lets an agent list a folder, read a file or search for text, without asking the person first.
 * Each runs inside `deed`, which opens the row and turns what is thrown into a failed outcome,
 * unless the turn is over. The row gets text cut to `rowLimit`, while the caller gets the result
 * itself. Reading can also reach outside the folder, but only for files that the person has named.
 */
import { realpath } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { ItemMetadata } from '#engine/records.ts'
import type { FilePart } from '#engine/workspace/files.ts'
import { type Inside, PathRefused } from '#engine/workspace/paths.ts'
import { pictureIn } from '#engine/tools/model/picture.ts'
import { cutLines, deed, done, type Outcome, type Place, rowLimit, size } from './deed.ts'
import { type Found, search } from './search.ts'

/** Folders first, with "/". */
export function listFolder(place: Place, path: string): Promise<Outcome<string[]>> {
  const { inside } = place.fence
  const summary = path === '.' ? 'List the folder' : `List ${path}`
  return deed(place, { kind: 'tool_call', name: 'list_dir', input: { path }, summary }, async (row) => {
    const entries = await inside.list(await inside.find(path))
    // The slash is added before sorting because the order is read from it: "src/" comes before
    // "a.txt", and names of the same kind are compared without regard to case.
    const names = entries
      .map((entry) => `${entry.name}${entry.isDirectory() ? '/' : ''}`)
      .sort((a, b) => Number(b.endsWith('/')) - Number(a.endsWith('/')) || (a.toLowerCase() < b.toLowerCase() ? -1 : 1))
    await row.end({ status: 'completed', ...cutLines(names.join('\n'), rowLimit) })
    return done(names)
  })
}

interface Reading {
  /**
   * Bounds what is read from the file, and is `rowLimit` if left out. A higher one gives the
   * caller more, but not the row.
   */
  limit?: number
  /** What of the text is wanted. The row shows that. */
  part?: (text: string) => string
  metadata?: ItemMetadata
}

/** Files of the folder, and those that the person has named themselves: these may lie anywhere, and are there to be read. */
async function whereToRead(
  { turn, fence, workspaces }: Place,
  path: string,
): Promise<{ inside: Inside; path: string }> {
  const { inside } = fence
  try {
    await inside.find(path)
    return { inside, path }
  } catch (error) {
    // A path that begins with "~" is one in the folder as well.
    if (!(error instanceof PathRefused && /^(outside|not_found)$/.test(error.why))) throw error
    // Real paths are compared, so a link or another spelling of a named file matches too. Only a
    // leading "~/" stands for the home folder.
    const realOf = (one: string) =>
      realpath(resolve(inside.root, one.replace(/^~(?=\/)/, workspaces.run.home))).catch(() => null)
    const real = await realOf(path)
    const named = await Promise.all(turn.namedFiles().map(realOf))
    // Null has to be ruled out first: a named file that is gone is null in the list as well, and
    // would match any missing path. What is thrown is the first error, from the look inside the
    // folder.
    if (real === null || !named.includes(real)) throw error
    return { inside: await fence.disk(), path: real }
  }
}

export function readFile(place: Place, path: string, reading: Reading = {}): Promise<Outcome<FilePart>> {
  const { limit = rowLimit, part = (text) => text, metadata = {} } = reading
  const call = { kind: 'tool_call', name: 'read_file', input: { path }, summary: `Read ${path}` } as const
  return deed(place, call, async (row) => {
    const found = await whereToRead(place, path)
    const file = await place.workspaces.files.look(found.inside, found.path, limit)
    const shown =
      file.encoding === 'utf-8'
        ? cutLines(part(file.content), rowLimit)
        : { detail: `${size(file.size)}, not text`, metadata: {} }
    // `cutLines` marks only what it cuts itself. With a limit of 1000, a longer file comes back
    // short enough for the row, and without this nothing would tell that the rest is missing.
    const isCut = file.encoding === 'utf-8' && file.truncated
    // Half a picture can't be shown, so one that was cut by the limit gets no image, only its
    // size.
    const picture = file.encoding === 'base64' && !file.truncated ? pictureIn(file.content) : null
    await row.end({
      status: 'completed',
      ...shown,
      ...(picture && { images: [picture] }),
      metadata: { ...metadata, ...shown.metadata, ...(isCut && { truncated: true }) },
    })
    return done(file)
  })
}

export interface Wanted {
  pattern: RegExp
  /** As it was asked for. */
  text: string
  /** A folder or a file; empty for everything. */
  path: string
  fits?: (path: string) => boolean
}

export function findText(place: Place, { text, path, ...wanted }: Wanted): Promise<Outcome<Found>> {
  const { turn, workspaces, fence } = place
  const input = { pattern: text, ...(path ? { path } : {}) }
  const call = { kind: 'tool_call', name: 'grep_files', input, summary: `Search for ${text}` } as const
  return deed(place, call, async (row) => {
    // `wanted` carries the pattern and `fits`; `text` serves only for what the row says.
    const found = await search({ ...wanted, workspaces, inside: fence.inside, path, signal: turn.signal })
    const { detail, metadata } = cutLines(linesOf(found).join('\n') || 'Nothing found', rowLimit)
    await row.end({
      status: 'completed',
      detail,
      metadata: { ...metadata, ...(found.truncated && { truncated: true }) },
    })
    return done(found)
  })
}

/**
 * Gives lines such as "src/a.ts:12: found text", with line numbers that begin at 1.
 */
export const linesOf = ({ matches }: Found) => matches.map(({ path, line, text }) => `${path}:${line}: ${text}`)
