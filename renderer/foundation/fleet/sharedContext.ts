/**
 * The notes that agents leave for each other in `.ridavuz/context`, and the board of their tasks. Agents write them, so
 * nothing that looks like a secret is read or shown.
 */
import { isNoteName } from '#core/records/notes.ts'
import { record, someWords, wordsOrNone } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { classifySecret } from '#core/secrets/redact.ts'
import { utf8Length } from '#core/web.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { getLocale } from '#renderer/foundation/texts/texts.ts'
import { clipUtf8 } from './mailText.ts'

export const CONTEXT_FOLDER = '.ridavuz/context'
const boardPath = `${CONTEXT_FOLDER}/board.json`
/**
 * Cut after sorting, so the first 128 in the order of the person's language stay.
 */
const mostNotes = 128
/**
 * In UTF-8 bytes, as is the board's limit below; titles are cut by string length instead.
 */
const longestNote = 65_536
const longestBoard = 262_144
const mostTasks = 256
const longestTitle = 200

export interface ContextBoardTask {
  id: string
  title: string
  status: 'open' | 'claimed' | 'done'
  owner: string | null
}
export interface ContextBoard {
  tasks: ContextBoardTask[]
}

export interface ContextFolderListing {
  /** 'missing': nobody has left any notes yet. */
  status: 'ready' | 'missing' | 'unavailable'
  notes: { name: string; path: string }[]
  board: ContextBoard | null
  /** What lies there and isn't shown. */
  rejectedCount: number
}

export interface ContextNote {
  name: string
  path: string
  /** Empty where it is `redacted`. */
  content: string
  truncated: boolean
  /** It looks as if it held a secret. */
  redacted: boolean
}

export interface ContextOptions {
  threadId?: string | null
  expectedWorkspace?: string | null
}

/**
 * What the caller leaves out is passed on as null, so a read without a thread or a workspace needs
 * no options at all.
 */
const asked = (path: string, { threadId, expectedWorkspace }: ContextOptions, limit?: number) => ({
  query: { path, limit: limit ?? null, thread_id: threadId ?? null },
  expectedWorkspace: expectedWorkspace ?? null,
})

export async function readSharedContextFolder(
  api: EngineHost,
  options: ContextOptions = {},
): Promise<ContextFolderListing> {
  const told = await ask(api, 'GET /v1/workspace/files', asked(CONTEXT_FOLDER, options))
  const nothing = { notes: [], board: null, rejectedCount: 0 }
  // This comes before the check of the body, which would report an absent folder as 'unavailable'.
  if (told.answer?.status === 404) return { status: 'missing', ...nothing }
  if (!told.body) return { status: 'unavailable', ...nothing }
  const files = told.body.entries.map(({ path, kind }) => ({ path: fullPath(path), isFile: kind === 'file' }))
  // Only a file at the board's path is taken out; a folder of that name stays and counts as
  // rejected. With one accepted note, the board and one subfolder, `others` has 2 entries and
  // `paths` has 1, so 1 is rejected.
  const others = files.filter(({ path, isFile }) => path !== boardPath || !isFile)
  const paths = others.flatMap(({ path, isFile }) => (isFile && contextNotePath(path)) || [])
  const compare = (a: string, b: string) => a.localeCompare(b, getLocale())
  return {
    status: 'ready',
    notes: [...new Set(paths)]
      .sort(compare)
      .slice(0, mostNotes)
      .map((path) => ({ name: nameOf(path), path })),
    board: others.length < files.length ? await readContextBoard(api, options) : null,
    rejectedCount: others.length - paths.length,
  }
}

/**
 * Entries may come as bare names or as whole paths. Whatever has a slash is taken as whole and is
 * not checked here.
 */
const fullPath = (path: string) => (path.includes('/') ? path : `${CONTEXT_FOLDER}/${path}`)
/**
 * Cuts by length alone, without looking at the folder; `contextNotePath` has to compare the result
 * with the whole path.
 */
const nameOf = (path: string) => path.slice(CONTEXT_FOLDER.length + 1)

/** Where a note lies; null for what can't be one, or is named like a secret. */
export function contextNotePath(path: string): string | null {
  const name = nameOf(fullPath(path.trim().replace(/^\.\//, '')))
  const canonical = `${CONTEXT_FOLDER}/${name}`
  // The comparison keeps out other folders whose path is just as long: `src/web/contexts/plan.md`
  // also gives the name `plan.md`, but isn't the canonical path, so the answer is null.
  return isNoteName(name) && fullPath(path.trim().replace(/^\.\//, '')) === canonical ? canonical : null
}

/** Null where it can't be read, or is no text. */
export async function readContextNote(
  api: EngineHost,
  candidate: string,
  options: ContextOptions = {},
): Promise<ContextNote | null> {
  const path = contextNotePath(candidate)
  // One more than the limit is asked for, so that a note which is too long can be told from one
  // that just fits.
  const file = path && (await look(api, 'GET /v1/workspace/files/read', asked(path, options, longestNote + 1)))
  if (!file || file.encoding === 'base64') return null
  const content = clipUtf8(file.content, longestNote)
  // Judged on the clipped text, which is what would be shown. `truncated` is still worked out from
  // what was read, also for a redacted note.
  const redacted = classifySecret(content) !== null
  return {
    ...{ name: nameOf(path), path, content: redacted ? '' : content, redacted },
    truncated: file.truncated === true || utf8Length(file.content) > longestNote,
  }
}

/**
 * An unknown status becomes 'open' and an unreadable owner null, but a bad id or title costs the
 * task its place.
 */
const Task = record(() => ({
  id: someWords.max(64),
  title: someWords,
  status: z.enum(['open', 'claimed', 'done']).catch('open'),
  owner: wordsOrNone.catch(null),
}))
/**
 * The tasks stay unknown here, so that one malformed task doesn't make the whole board unreadable.
 */
const Board = record(() => ({ tasks: z.array(z.unknown()).default([]) }))

export function parseContextBoard(text: string): ContextBoard | null {
  try {
    const { tasks } = Board.parse(JSON.parse(text))
    const read = tasks.flatMap((task) => {
      const { success, data } = Task.safeParse(task)
      const title = success && data.title.trim().slice(0, longestTitle)
      return title ? { id: data.id, title, status: data.status, owner: data.owner?.trim() || null } : []
    })
    // Cut only after the unreadable and untitled ones are gone, so those don't use up places.
    return { tasks: read.slice(0, mostTasks) }
  } catch {
    return null
  }
}

async function readContextBoard(api: EngineHost, options: ContextOptions): Promise<ContextBoard | null> {
  const file = await look(api, 'GET /v1/workspace/files/read', asked(boardPath, options, longestBoard + 1))
  // A board cut short is refused as a whole, since part of a JSON text can't be relied on to
  // parse.
  const isWhole = file && file.encoding !== 'base64' && !file.truncated && utf8Length(file.content) <= longestBoard
  return isWhole ? parseContextBoard(file.content) : null
}
