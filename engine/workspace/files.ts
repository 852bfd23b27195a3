/** Reads and writes the files of a folder: for pages, for tools, for whoever else comes. */
import { isUtf8 } from 'node:buffer'
import { randomUUID } from 'node:crypto'
import type { Stats } from 'node:fs'
import { chmod, chown, link, lstat, mkdir, open, rename, unlink } from 'node:fs/promises'
import { basename, dirname, join, relative, sep } from 'node:path'
import { hold, type Inside, PathRefused, type Place } from './paths.ts'
import { createRevisions, keyOf, type Patience, readPart } from './revisions.ts'
import type { Note, Turns } from './turns.ts'

export interface FilePart {
  path: string
  content: string
  encoding: 'utf-8' | 'base64'
  /** More follows. */
  truncated: boolean
  /** Of the whole file. */
  size: number
  offset: number
  /** How many bytes of the file `content` stands for. */
  bytes: number
}

export interface FileContent extends FilePart {
  /** SHA-256 of the whole file, the same with every piece. */
  revision: string
}

export interface Range extends Patience {
  /** A piece from here on, exactly as long as asked for, and so never as text, which must not be cut anywhere. */
  offset?: number
  limit?: number
}

/** Somebody else was faster. */
export class FileConflict extends Error {
  readonly why: 'exists' | 'changed'
  constructor(why: 'exists' | 'changed', message: string) {
    super(message)
    this.why = why
  }
}

const hasChanged = ({ path }: Place) => new FileConflict('changed', `${path} has changed meanwhile.`)

/** Even if each character needs six in JSON, an answer stays below what the host takes. */
export const mostBytes = 4 * 1024 * 1024

export type Files = ReturnType<typeof createFiles>

/** By `turns` each Engine waits until no other works on the same file. */
export function createFiles(turns: Turns) {
  const revisions = createRevisions()
  const busy = new Map<string, Promise<unknown>>()

  async function read(inside: Inside, path: string, { offset, limit = mostBytes, ...patience }: Range = {}) {
    const { file } = await inside.openFile(await inside.find(path))
    try {
      const piece = await revisions.read(file, offset ?? 0, Math.min(limit, mostBytes), patience)
      const content: FileContent = { ...partOf(path, piece, offset), revision: piece.revision }
      return content
    } finally {
      await file.close()
    }
  }

  /** The beginning, for whoever writes nothing by it. Without a revision the rest needn't be read. */
  async function look(inside: Inside, path: string, limit: number): Promise<FilePart> {
    const { file, stats } = await inside.openFile(await inside.find(path))
    try {
      return partOf(path, { bytes: await readPart(file, 0, Math.min(limit, stats.size)), size: stats.size })
    } finally {
      await file.close()
    }
  }

  /** What the file is now; null when there is none. */
  async function revisionOf(inside: Inside, place: Place): Promise<{ revision: string; stats: Stats } | null> {
    try {
      const { file, stats } = await inside.openFile(place)
      try {
        return { stats, revision: (await revisions.read(file, 0, 0)).revision }
      } finally {
        await file.close()
      }
    } catch (error) {
      if (!(error instanceof PathRefused)) throw error
      if (error.why === 'not_found') return null
      if (error.why === 'not_a_file') throw new FileConflict('exists', `${place.path} is there, and not a file.`)
      throw error
    }
  }

  /**
   * Writes a whole file. `expected` is the revision that whoever writes has seen; null means that there was no file,
   * and then only a new one is made. A reader finds the old file or the new one, never a part. Without a `mode` it has the
   * rights of the one before, or those that any new file gets. Answers as `made` the first folder that had to be made for it.
   */
  const write = (inside: Inside, path: string, content: string | Buffer, expected: string | null, mode?: number) =>
    change(inside, path, async (place, note) => {
      const before = expected === null ? null : await asExpected(inside, place, expected)
      const made = await put(place, content, before?.stats, note, mode)
      const revision = (await revisionOf(inside, place))?.revision ?? ''
      return { path, revision, made: made ? relative(inside.root, made).split(sep).join('/') : null }
    })

  /** Removes a file that still is what somebody has seen. The folders around it stay. */
  const remove = (inside: Inside, path: string, expected: string) =>
    change(inside, path, async (place) => {
      await asExpected(inside, place, expected)
      const folder = await hold({ real: dirname(place.real), path })
      try {
        await unlink(`${folder.way}${sep}${basename(place.real)}`)
      } finally {
        await folder.file.close()
      }
    })

  async function change<T>(inside: Inside, path: string, work: (place: Place, note: Note) => Promise<T>): Promise<T> {
    const place = await inside.find(path, true)
    if (!place.path || path.endsWith('/'))
      throw new PathRefused('invalid_path', `${path || 'That'} is not a file name.`)
    if ([place.real.slice(inside.root.length), place.path].some(isOfGit)) {
      throw new PathRefused('closed', `${path} belongs to git, which alone writes there.`)
    }
    const done = await inTurn(place.real, (note) =>
      work(place, note).catch((error) => {
        throw unwritten(error, path)
      }),
    )
    if (done === 'busy') throw new FileConflict('changed', `${path} is being written by somebody else.`)
    return done
  }

  async function asExpected(inside: Inside, place: Place, expected: string) {
    const before = await revisionOf(inside, place)
    if (!before) throw new FileConflict('changed', `${place.path} is gone.`)
    if (before.revision !== expected) throw hasChanged(place)
    return before
  }

  /** One after the other for each file, from looking at it to replacing it. */
  async function inTurn<T>(real: string, work: (note: Note) => Promise<T>) {
    const begin = () => turns.inTurn(real, work)
    const turn = (busy.get(real) ?? Promise.resolve()).then(begin, begin)
    busy.set(real, turn)
    try {
      return await turn
    } finally {
      if (busy.get(real) === turn) busy.delete(real)
    }
  }

  return { read, look, write, remove, revisionOf, clear: turns.clear }
}

function partOf(path: string, { bytes: all, size }: { bytes: Buffer; size: number }, offset?: number): FilePart {
  const text = offset === undefined ? asText(all, all.length < size) : null
  const bytes = text ?? all
  return {
    path,
    content: bytes.toString(text ? 'utf8' : 'base64'),
    encoding: text ? 'utf-8' : 'base64',
    truncated: (offset ?? 0) + bytes.length < size,
    size,
    offset: offset ?? 0,
    bytes: bytes.length,
  }
}

/** Puts a file in the place of the one that was there `before`, or of none. */
async function put(
  place: Place,
  content: string | Buffer,
  before: Stats | undefined,
  note: Note,
  mode = before && before.mode & 0o7777,
) {
  const parent = dirname(place.real)
  const made = await mkdir(parent, { recursive: true })
  const folder = await hold({ real: parent, path: place.path })
  const name = basename(place.real)
  const own = `.${name.slice(0, 60)}.${randomUUID().slice(0, 8)}.tmp`
  const target = `${folder.way}${sep}${name}`
  const draft = `${folder.way}${sep}${own}`
  try {
    await note(join(parent, own))
    // What few may read is nobody else's to read meanwhile.
    const file = await open(draft, 'wx', mode === undefined ? 0o666 : 0o600)
    try {
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    // An administrator who edits somebody's file must not take it from them.
    if (before) await chown(draft, before.uid, before.gid).catch(() => {})
    if (mode !== undefined) await chmod(draft, mode)
    if (before) {
      // A slow disk leaves others time to save something there.
      const now = await lstat(target).catch(() => null)
      if (!now || keyOf(now) !== keyOf(before)) throw hasChanged(place)
      await rename(draft, target)
    } else await giveName(draft, target)
    return made
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    throw new FileConflict('exists', `${place.path} exists already.`)
  } finally {
    // Renamed, it is gone already.
    await unlink(draft).catch(() => {})
    await folder.file.close()
  }
}

/** Gives a whole file its name, unless somebody has it by now. */
async function giveName(draft: string, target: string) {
  try {
    await link(draft, target)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw error
    // Not every disk knows links: there an empty file takes the name first.
    await (await open(target, 'wx')).close()
    await rename(draft, target).catch(async (failure) => {
      await unlink(target)
      throw failure
    })
  }
}

/** The system names a file that only we know of. */
function unwritten(error: NodeJS.ErrnoException, path: string): Error {
  if (!['EACCES', 'EPERM', 'EROFS'].includes(error.code ?? '')) return error
  return new PathRefused('closed', `${path} can’t be written: the system doesn’t allow it.`)
}

export const isOfGit = (path: string) => path.split(/[\\/]/).some((part) => part.toLowerCase() === '.git')

/** The bytes that are text, or null. At a cut, the beginning of a character is left to the next piece. */
function asText(bytes: Buffer, cut: boolean): Buffer | null {
  if (bytes.includes(0)) return null
  for (let less = 0; less <= (cut ? 3 : 0); less++) {
    const text = bytes.subarray(0, Math.max(0, bytes.length - less))
    if (isUtf8(text)) return text
  }
  return null
}
