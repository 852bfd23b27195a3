/** How the Engine reads files of folders that commands and strangers write to. */
import { closeSync, constants, fstatSync, openSync, readSync, statSync } from 'node:fs'
import * as disk from 'node:fs/promises'
import { createOrdinaryReader, sizeToRead } from '#core/files/ordinary.ts'

const { openOrdinary, readOrdinary, readOrdinaryText } = createOrdinaryReader(disk, Buffer)
export { readOrdinary, readOrdinaryText }

export async function copyOrdinary(from: string, to: string) {
  const { file } = await openOrdinary(from, Infinity)
  try {
    // By its path it could be another one by now.
    await disk.copyFile(process.platform === 'linux' ? `/proc/self/fd/${file.fd}` : from, to)
  } finally {
    await file.close()
  }
}

/** At once. Empty where there is no such file. */
export function read(path: string): string {
  let file: number | undefined
  try {
    sizeToRead(statSync(path))
    file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
    const bytes = Buffer.alloc(sizeToRead(fstatSync(file)))
    return bytes.toString('utf8', 0, readSync(file, bytes))
  } catch {
    return ''
  } finally {
    if (file !== undefined) closeSync(file)
  }
}
