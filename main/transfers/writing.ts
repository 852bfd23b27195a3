/**
 * Writes files that belong to the person, where the person said. What is there stays until the new file is complete, and
 * a broken-off write leaves nothing behind.
 */
import { randomUUID } from 'node:crypto'
import { link, lstat, mkdir, open, realpath, rename, rm } from 'node:fs/promises'
import { basename, dirname, join, relative, sep } from 'node:path'

/** Creates a file that must not be there yet, and completes when its bytes are on the disk. */
export async function writeNewFile(path: string, bytes: Uint8Array, mode: number) {
  await fillNewFile(path, mode, (write) => write(bytes))
}

/** The same for bytes that come piece by piece. A file that can't be filled is removed. */
export async function fillNewFile<Result>(
  path: string,
  mode: number,
  fill: (write: (bytes: Uint8Array) => Promise<void>) => Promise<Result>,
) {
  const file = await open(path, 'wx', mode)
  try {
    const result = await fill((bytes) => file.writeFile(bytes))
    await file.sync()
    await file.close()
    return result
  } catch (error) {
    await file.close().catch(() => {})
    await rm(path, { force: true })
    throw error
  }
}

const beside = (path: string, kind: 'copy' | 'export') => join(dirname(path), `.ridavuz-${kind}-${randomUUID()}.tmp`)

/**
 * Gives a new file beside `path` to `write`, and moves it there if that answers true. Whatever happens, only a complete
 * file is left.
 */
export async function replaceFile(path: string, kind: 'copy' | 'export', write: (beside: string) => Promise<boolean>) {
  const written = beside(path, kind)
  try {
    if (!(await write(written))) return 'failed'
    await rename(written, path)
    return 'saved'
  } finally {
    await rm(written, { force: true })
  }
}

/** The guard says whether whoever asked may still have it: before the first byte and after the last. */
export async function writeExportFile(
  path: string,
  bytes: Uint8Array,
  guard: () => boolean,
  mode = 0o600,
): Promise<'saved' | 'failed'> {
  if (!guard()) return 'failed'
  return replaceFile(path, 'export', async (written) => {
    await writeNewFile(written, bytes, mode)
    return guard()
  })
}

/** Makes the folder of a file below `root`; null when a link, or something that is no folder, stands in the way. */
export async function ensureFolderInside(root: string, target: string): Promise<string | null> {
  const realRoot = await realpath(root)
  let folder = realRoot
  for (const part of relative(root, dirname(target)).split(sep).filter(Boolean)) {
    folder = join(folder, part)
    await mkdir(folder).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error
    })
    if (!(await lstat(folder)).isDirectory()) return null
  }
  const real = await realpath(folder)
  return real === realRoot || real.startsWith(realRoot.endsWith(sep) ? realRoot : realRoot + sep) ? real : null
}

/** Writes a file below `root`. One that is there already stays as it is. */
export async function saveCopyNoOverwrite(
  root: string,
  target: string,
  bytes: Uint8Array,
): Promise<'saved' | 'kept' | 'failed'> {
  const folder = await ensureFolderInside(root, target)
  if (folder === null) return 'failed'
  const path = join(folder, basename(target))
  const written = beside(path, 'copy')
  try {
    await writeNewFile(written, bytes, 0o644)
    // A link never replaces what is there, and the file appears with all its bytes.
    const unlinked = await link(written, path).then(() => null, errorCode)
    if (unlinked === null) return 'saved'
    if (unlinked === 'EEXIST') return 'kept'
    // A file system without hard links.
    await writeNewFile(path, bytes, 0o644)
    return 'saved'
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return 'kept'
    throw error
  } finally {
    await rm(written, { force: true })
  }
}

const errorCode = (error: unknown) => (error as NodeJS.ErrnoException).code ?? 'unknown'
