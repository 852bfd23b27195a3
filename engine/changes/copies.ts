/** Files as they were before a call has changed them, kept beside the store as long as their conversation. */
import { copyFile, mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { readOrdinary } from '#engine/run/ordinary.ts'

export type Copies = ReturnType<typeof createCopies>

export function createCopies(place: string) {
  const folderOf = (thread: string, call: string) => join(place, thread, call)
  const pathOf = ({ thread, call }: { thread: string; call: string }, name: number | string) =>
    join(folderOf(thread, call), String(name))

  return {
    folderOf,
    async keep(owner: { thread: string; call: string }, name: number | string, content: Buffer | { from: string }) {
      const path = pathOf(owner, name)
      await mkdir(dirname(path), { recursive: true, mode: 0o700 })
      if (Buffer.isBuffer(content)) return writeFile(path, content, { mode: 0o600 })
      await rename(content.from, path).catch(() => copyFile(content.from, path))
    },
    /** Null once it had to make room. */
    read: (owner: { thread: string; call: string }, name: number): Promise<Buffer | null> =>
      readOrdinary(pathOf(owner, name), Infinity).catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return null
        throw error
      }),
    forget: (thread: string, call = '') => rm(folderOf(thread, call), { recursive: true, force: true }),
    /** Those that anything is kept of. */
    threads: () => readdir(place).catch(() => [] as string[]),
  }
}
