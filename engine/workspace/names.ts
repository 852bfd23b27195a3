/** Changes what has a name in a folder and is no file: links, which nobody follows here, and folders. */
import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import { lstat, mkdir, readdir, readlink, rmdir, symlink, unlink } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { FileConflict, isOfGit } from './files.ts'
import { hold, type Inside, PathRefused, type Place } from './paths.ts'

/** As a file has one by what it holds. No file has the same. */
export const linkRevision = (target: string) => createHash('sha256').update(`\0link to ${target}`).digest('hex')

export const statsAt = ({ root }: Inside, path: string): Promise<Stats | null> =>
  lstat(join(root, path)).catch(() => null)

/** Where a link leads; null for anything else. */
export const targetOf = ({ root }: Inside, path: string): Promise<string | null> =>
  readlink(join(root, path)).catch(() => null)

/** Does something at a name in its folder, wherever that is moved meanwhile. */
async function atName<Result>(place: Place, work: (way: string) => Promise<Result>): Promise<Result> {
  if (isOfGit(place.path)) throw new PathRefused('closed', `${place.path} belongs to git, which alone writes there.`)
  const folder = await hold({ real: dirname(place.real), path: place.path })
  try {
    return await work(`${folder.way}${sep}${basename(place.real)}`)
  } finally {
    await folder.file.close()
  }
}

/** Where nothing lies yet. */
export async function makeLink(inside: Inside, path: string, target: string): Promise<void> {
  const place = await inside.find(path, true)
  await mkdir(dirname(place.real), { recursive: true })
  await atName(place, (way) => symlink(target, way)).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'EEXIST' ? new FileConflict('exists', `${path} exists already.`) : error
  })
}

/** Removes a link that still leads where somebody has seen it lead. */
export async function removeLink(inside: Inside, path: string, target: string): Promise<void> {
  const folder = await inside.find(dirname(path))
  await atName({ real: join(folder.real, basename(path)), path }, async (way) => {
    const now = await readlink(way).catch(() => null)
    if (now !== target) throw new FileConflict('changed', `${path} has changed meanwhile.`)
    await unlink(way)
  })
}

export const makeFolder = async (inside: Inside, path: string) =>
  void (await mkdir((await inside.find(path, true)).real, { recursive: true }))

/** Removes a folder with those inside it, where nothing else lies there. Answers which have gone, from the inside out. */
export async function removeEmptyFolders(inside: Inside, path: string): Promise<string[]> {
  const place = await inside.find(path).catch(() => null)
  // Behind a link lies another folder.
  if (place?.real !== join(inside.root, path)) return []
  const entries = await readdir(place.real, { withFileTypes: true }).catch(() => [])
  const gone: string[] = []
  for (const entry of entries) {
    if (entry.isDirectory()) gone.push(...(await removeEmptyFolders(inside, `${path}/${entry.name}`)))
  }
  const isGone = await atName(place, rmdir).then(
    () => true,
    () => false,
  )
  return isGone ? [...gone, path] : gone
}
