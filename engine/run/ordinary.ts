/** How the Engine reads files of folders that commands and strangers write to. */
import { closeSync, constants, fstatSync, openSync, readSync, statSync } from 'node:fs'
import * as disk from 'node:fs/promises'
import { createOrdinaryReader, sizeToRead } from '#core/files/ordinary.ts'

export const { readOrdinary, readOrdinaryText } = createOrdinaryReader(disk, Buffer)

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
