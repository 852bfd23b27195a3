/** The files of a plugin: real ones only, and not too many. What git keeps beside them doesn't count. */
import { createHash } from 'node:crypto'
import { lstat, mkdir, readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { copyOrdinary, readOrdinary } from '#engine/run/ordinary.ts'

export const largestPlugin = 100 * 1024 * 1024
const mostFiles = 5000

/** In words for the person. */
export class TreeTrouble extends Error {}

export interface Tree {
  /** From the folder, with "/", in an order of their own. */
  files: string[]
  /** Another text as soon as one of them is another. */
  print: string
}

/** Looks at the files without reading them. */
export async function lookAtTree(folder: string): Promise<Tree> {
  const found: { path: string; print: string }[] = []
  let size = 0
  async function walk(below: string): Promise<void> {
    const entries = await readdir(join(folder, below), { withFileTypes: true })
    await Promise.all(
      entries.map(async (entry) => {
        const path = below + entry.name
        if (entry.name === '.git') return
        if (entry.isDirectory()) return walk(`${path}/`)
        if (!entry.isFile()) throw new TreeTrouble(`“${path}” is no ordinary file.`)
        if (found.length >= mostFiles) throw new TreeTrouble(`It has more than ${mostFiles} files.`)
        const stats = await lstat(join(folder, path))
        size += stats.size
        if (size > largestPlugin) throw new TreeTrouble('It is larger than 100 MB.')
        found.push({ path, print: `${path}\0${stats.ino} ${stats.size} ${stats.mtimeMs} ${stats.ctimeMs}` })
      }),
    )
  }
  await walk('')
  found.sort((a, b) => (a.path < b.path ? -1 : 1))
  return { files: found.map(({ path }) => path), print: found.map(({ print }) => print).join('\n') }
}

/** One text for the names of all files and what is in them. */
export async function hashOfTree(folder: string, { files }: Tree): Promise<string> {
  const lines = files.map(async (path) => {
    const content = await readOrdinary(join(folder, path), largestPlugin, { followsLinks: false })
    return `${path}\0${createHash('sha256').update(content).digest('hex')}\n`
  })
  return createHash('sha256')
    .update((await Promise.all(lines)).join(''))
    .digest('hex')
}

export async function copyTree(folder: string, to: string) {
  const { files } = await lookAtTree(folder)
  for (const place of new Set(files.map(dirname))) await mkdir(join(to, place), { recursive: true })
  await Promise.all(files.map((path) => copyOrdinary(join(folder, path), join(to, path))))
}
