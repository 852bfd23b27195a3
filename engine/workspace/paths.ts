/**
 * The one way to the files of a folder, for every route and every tool. A path stays inside the folder, whatever links
 * lie on it, and never leads into a closed place.
 *
 * Closed above all is the folder of the store: when a process closes any file of it, the system drops all locks that
 * the process holds there. One careless read, and other Engines write into the middle of a commit.
 */
import { constants, readdirSync, type Stats, statSync } from 'node:fs'
import { access, type FileHandle, lstat, open, readdir, readlink, realpath, stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path'
import { isInside } from '#engine/run/sandbox.ts'

export type Refusal =
  'folder_gone' | 'invalid_path' | 'outside' | 'closed' | 'not_found' | 'not_a_file' | 'not_a_folder' | 'too_large'

export class PathRefused extends Error {
  readonly why: Refusal
  constructor(why: Refusal, message: string) {
    super(message)
    this.why = why
  }
}

/** A way into a folder that was found to stay there. */
export interface Place {
  /** The real path, with every link followed. */
  real: string
  /** From the folder, with "/", as it was asked for. Empty for the folder itself. */
  path: string
}

export type Paths = ReturnType<typeof createPaths>
export type Inside = Awaited<ReturnType<Paths['enter']>>

export interface PathsNeeds {
  /** The runtime folder. */
  store: string
  /** Other places of this application that no folder shows. */
  closed: readonly string[]
}

export function createPaths({ store, closed }: PathsNeeds) {
  const isStoreFile = createFileFinder(store)

  /** Begins to work in a folder. Everything after goes by what it and the closed places are at this moment. */
  async function enter(folder: string) {
    const root = await findFolder(folder)
    const closedPlaces = await Promise.all([store, ...closed].map((place) => follow(place, true).catch(() => place)))
    const isClosed = (real: string) => closedPlaces.some((place) => isInside(real, place))
    if (isClosed(root)) throw closedOff(folder)

    /** Where a path leads. With `mayBeNew` its last parts needn't exist. */
    async function find(path: string, mayBeNew = false): Promise<Place> {
      const clean = cleanPath(root, path)
      const real = await follow(join(root, clean), mayBeNew).catch((error: NodeJS.ErrnoException) => {
        if (error instanceof PathRefused) throw error
        throw failed(error, path)
      })
      if (!isInside(real, root)) throw escapes(path)
      if (isClosed(real)) throw closedOff(path)
      return { real, path: clean.split(sep).join('/') }
    }

    /** Opens a file for reading. Whoever swaps a link in between finding and opening gains nothing by it. */
    async function openFile(place: Place): Promise<{ file: FileHandle; stats: Stats }> {
      const held = await hold(place)
      try {
        const stats = await held.file.stat()
        if (!stats.isFile()) throw new PathRefused('not_a_file', `${place.path || 'This'} is not a file.`)
        if (isStoreFile(stats)) throw closedOff(place.path)
        return { file: await open(held.way, constants.O_RDONLY), stats }
      } catch (error) {
        throw failed(error as NodeJS.ErrnoException, place.path)
      } finally {
        await held.file.close()
      }
    }

    /** What lies in a folder, without closed places, in no order. */
    async function list(place: Place) {
      const held = await hold(place)
      try {
        const entries = await readdir(held.way, { withFileTypes: true })
        return entries.filter((entry) => !isClosed(join(place.real, entry.name)))
      } catch (error) {
        throw failed(error as NodeJS.ErrnoException, place.path)
      } finally {
        await held.file.close()
      }
    }

    return { root, find, openFile, list }
  }

  return { enter }
}

async function findFolder(folder: string): Promise<string> {
  try {
    const real = await realpath(folder)
    await access(real, constants.R_OK | constants.X_OK)
    if ((await stat(real)).isDirectory()) return real
  } catch {
    // Gone or out of reach, which is the same to whoever wants to work in it.
  }
  throw new PathRefused('folder_gone', `The folder ${folder} is not there any more, or can’t be read.`)
}

/**
 * Holds on to a file or folder without opening it, and makes sure that it is the one that was found. `way` leads there
 * whatever happens to the names in between. Where the system has no such thing, the path itself must do.
 */
export async function hold(
  place: Place,
): Promise<{ file: { stat(): Promise<Stats>; close(): Promise<void> }; way: string }> {
  if (process.platform !== 'linux') {
    return { file: { stat: () => lstat(place.real), close: async () => {} }, way: place.real }
  }
  for (let tries = 1; ; tries++) {
    const file = await open(place.real, O_PATH).catch((error) => {
      throw failed(error, place.path)
    })
    const way = `/proc/self/fd/${file.fd}`
    const real = await readlink(way)
    if (real === place.real) return { file, way }
    await file.close()
    // Somebody has put a new file in its place in between, as every careful writer does.
    if (real !== `${place.real} (deleted)` || tries === 10) throw escapes(place.path)
  }
}

/** A handle that is no open file, so that closing it drops no lock. Node has no name for it. */
const O_PATH = 0o10000000

function cleanPath(root: string, path: string): string {
  if (path.includes('\0')) throw new PathRefused('invalid_path', 'That is not a path.')
  const clean = relative(root, isAbsolute(path) ? path : join(root, path))
  if (!isInside(join(root, clean), root)) throw escapes(path)
  return clean
}

async function follow(path: string, mayBeNew: boolean): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    if (!mayBeNew || (error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const there = await lstat(path).catch(() => null)
    // A link that leads nowhere yet would have the new file made somewhere else.
    if (there?.isSymbolicLink()) throw escapes(path)
    // Somebody has made it in between.
    if (there) return follow(path, mayBeNew)
    return join(await follow(dirname(path), true), basename(path))
  }
}

/**
 * Tells whether a file is one of a folder's, by what it is: a second name, or a second way to the folder, leads to the
 * same locks. It opens none of them, and looks at them anew whenever one has come or gone.
 */
function createFileFinder(folder: string) {
  let files = new Set<string>()
  let folders = new Map<string, number | undefined>()
  let lookedAt = 0

  /** What changes right after a look may still bear the time from before it. */
  const isCurrent = () =>
    folders.size > 0 &&
    [...folders].every(([path, time = lookedAt]) => glance(path)?.mtimeMs === time && Math.abs(lookedAt - time) > 100)

  function look(path: string) {
    folders.set(path, glance(path)?.mtimeMs)
    for (const entry of entriesOf(path)) {
      const inner = join(path, entry.name)
      if (entry.isDirectory()) look(inner)
      else files.add(identity(glance(inner)))
    }
  }

  return (stats: Stats) => {
    if (!isCurrent()) {
      files = new Set()
      folders = new Map()
      lookedAt = Date.now()
      look(folder)
    }
    return files.has(identity(stats))
  }
}

const identity = (stats: Stats | undefined) => `${stats?.dev}:${stats?.ino}`

/** What can't be reached holds no lock of this process. */
function glance(path: string) {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

function failed(error: NodeJS.ErrnoException, path: string): Error {
  if (error instanceof PathRefused) return error
  const name = path || 'This folder'
  switch (error.code) {
    case 'ENOENT':
      return new PathRefused('not_found', `There is no ${name}.`)
    case 'ENOTDIR':
      return new PathRefused('not_a_folder', `${name} is not a folder.`)
    case 'EACCES':
    case 'EPERM':
      return new PathRefused('closed', `${name} can't be read: the system doesn't allow it.`)
    default:
      return error
  }
}

const escapes = (path: string) => new PathRefused('outside', `Path escapes workspace: ${path}`)
const closedOff = (path: string) => new PathRefused('closed', `${path} belongs to Ridavuz itself and stays closed.`)
