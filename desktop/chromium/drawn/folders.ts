/** What a chooser knows of the disk: folders and their entries, the usual places, and which names will do. */
import { constants, type Dirent } from 'node:fs'
import { access, mkdir, readdir, stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import type { FolderEntry, FolderView, Place } from '#core/drawn/messages.ts'
import type { FileKind } from '#desktop/shell.ts'
import type { Word } from '#desktop/words/words.ts'
import { namedFolders } from '#desktop/system/namedFolders.ts'

/** What can go wrong, named by the word that tells it. */
export type Problem = Extract<
  Word,
  'not_found' | 'no_permission' | 'not_a_folder' | 'exists' | 'bad_name' | 'no_space' | 'read_only' | 'failed'
>

const problems: Record<string, Problem> = {
  ENOENT: 'not_found',
  EACCES: 'no_permission',
  EPERM: 'no_permission',
  ENOTDIR: 'not_a_folder',
  EEXIST: 'exists',
  ENAMETOOLONG: 'bad_name',
  EINVAL: 'bad_name',
  ERR_INVALID_ARG_VALUE: 'bad_name',
  ENOSPC: 'no_space',
  EDQUOT: 'no_space',
  EROFS: 'read_only',
}

export const problemOf = (error: unknown): Problem => problems[(error as NodeJS.ErrnoException).code ?? ''] ?? 'failed'

/** More rows than this help nobody; the name field reaches the rest. */
const shownAtMost = 5_000

export interface Listing {
  hidden: boolean
  /** Null lists folders only. */
  files: FileKind | 'all' | null
  locale: string
}

const isOfKind = (name: string, kind: FileKind | 'all') =>
  kind === 'all' ||
  kind.extensions.some((extension) => extension === '*' || name.toLowerCase().endsWith(`.${extension.toLowerCase()}`))

export async function readFolder(path: string, { hidden, files, locale }: Listing): Promise<FolderView> {
  const found = await readdir(path, { withFileTypes: true })
  const entries: FolderEntry[] = []
  await Promise.all(
    found.map(async (entry) => {
      const { name } = entry
      if (!hidden && name.startsWith('.')) return
      const at = join(path, name)
      const folder = await leadsToFolder(entry, at)
      if (folder || (files && isOfKind(name, files))) entries.push({ name, path: at, folder })
    }),
  )
  const { compare } = new Intl.Collator(locale, { numeric: true })
  entries.sort((a, b) => Number(b.folder) - Number(a.folder) || compare(a.name, b.name))
  const parent = dirname(path)
  return {
    path,
    name: basename(path) || path,
    parent: parent === path ? null : parent,
    entries: entries.slice(0, shownAtMost),
    more: Math.max(0, entries.length - shownAtMost),
  }
}

async function leadsToFolder(entry: Dirent, at: string): Promise<boolean> {
  if (!entry.isSymbolicLink()) return entry.isDirectory()
  try {
    return (await stat(at)).isDirectory()
  } catch {
    // A link to nowhere is shown like a file: it can be chosen and then says what is wrong.
    return false
  }
}

/** Reads what a person typed: "~", an absolute path, or one that counts from the folder they see. */
export function typedPath(text: string, from: string, home: string): string {
  const trimmed = text.trim()
  if (trimmed === '~') return home
  if (/^~[/\\]/.test(trimmed)) return resolve(home, trimmed.slice(2))
  return isAbsolute(trimmed) ? resolve(trimmed) : resolve(from, trimmed)
}

/** The folder itself, or the nearest one above it that can be opened. */
export async function nearestFolder(path: string, home: string): Promise<string> {
  for (let at = path; ; at = dirname(at)) {
    try {
      await readdir(at)
      return at
    } catch {
      if (dirname(at) === at) return home
    }
  }
}

export async function createFolder(inside: string, name: string): Promise<{ path: string } | { problem: Problem }> {
  const problem = nameProblem(name)
  if (problem) return { problem }
  const path = join(inside, name.trim())
  try {
    await mkdir(path)
    return { path }
  } catch (error) {
    return { problem: problemOf(error) }
  }
}

function nameProblem(name: string): Problem | null {
  const text = name.trim()
  const bad = process.platform === 'win32' ? /[<>:"/\\|?*\0-\x1f]|[. ]$/ : /[/\0]/
  return !text || text === '.' || text === '..' || bad.test(text) ? 'bad_name' : null
}

export type FileState = 'free' | 'file' | 'folder'

/** Whether a file can be written at this path, and what stands there now. */
export async function placeForFile(path: string): Promise<FileState | Problem> {
  const problem = nameProblem(basename(path))
  if (problem) return problem
  try {
    const found = await stat(path)
    if (found.isDirectory()) return 'folder'
    await access(path, constants.W_OK)
    return 'file'
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return problemOf(error)
  }
  try {
    await access(dirname(path), constants.W_OK)
    return 'free'
  } catch (error) {
    return problemOf(error)
  }
}

/** A name with the ending of its kind, when the person left that out. */
export function withExtension(name: string, kind: FileKind | undefined): string {
  const extension = kind?.extensions[0]
  return !extension || extension === '*' || isOfKind(name, kind!) ? name : `${name}.${extension}`
}

// The usual places ----------------------------------------------------------------------------------------------------

export interface PlacesNeeds {
  system: NodeJS.Platform
  home: string
  user: string
}

const usual = [
  ['desktop', 'XDG_DESKTOP_DIR', 'Desktop'],
  ['documents', 'XDG_DOCUMENTS_DIR', 'Documents'],
  ['downloads', 'XDG_DOWNLOAD_DIR', 'Downloads'],
] as const

export async function findPlaces(
  { system, home, user }: PlacesNeeds,
  words: Readonly<Record<Word, string>>,
): Promise<Place[]> {
  const named = system === 'linux' ? await namedFolders(home) : {}
  const wanted: Place[] = [{ name: words.home, path: home, icon: 'home' }]
  for (const [word, variable, folder] of usual)
    wanted.push({ name: words[word], path: named[variable] ?? join(home, folder), icon: word })
  for (const path of await drives(system, user))
    wanted.push({ name: path === '/' ? words.computer : basename(path) || path, path, icon: 'drive' })

  const there = await Promise.all(wanted.map(({ path }) => isFolder(path)))
  // A system without a folder of its own for downloads names the home folder for them.
  return wanted.filter(({ path }, at) => there[at] && wanted.findIndex((place) => place.path === path) === at)
}

export const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )

async function drives(system: NodeJS.Platform, user: string): Promise<string[]> {
  if (system === 'win32') return [...'CDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => `${letter}:\\`)
  const mounts = system === 'darwin' ? ['/Volumes'] : [`/media/${user}`, `/run/media/${user}`]
  const found = await Promise.all(
    mounts.map((folder) =>
      readdir(folder).then(
        (names) => names.map((name) => join(folder, name)),
        () => [],
      ),
    ),
  )
  return ['/', ...found.flat().sort()]
}
