/**
 * Reads files of folders that commands and strangers write to. What lies there needn't be a file: a pipe keeps whoever opens
 * it waiting for ever, and with a few of them the whole program; others never come to an end. Host and Engine bring the disk.
 */

interface Found {
  isFile(): boolean
  size: number
}

interface Opened {
  stat(): Promise<Found>
  read(bytes: Uint8Array, offset: number, length: number, position: number): Promise<{ bytesRead: number }>
  close(): Promise<void>
}

/** As `node:fs/promises` has them. */
export interface ReadingDisk<File extends Opened> {
  stat(path: string): Promise<Found>
  open(path: string, flags: number): Promise<File>
  constants: { O_RDONLY: number; O_NONBLOCK: number; O_NOFOLLOW: number }
}

export interface Way {
  /** Whatever is behind it. */
  followsLinks?: boolean
}

const largestOrdinary = 1024 * 1024

/** Throws, in words for the person, for what shouldn't be read. */
export function sizeToRead(found: Found, most = largestOrdinary): number {
  if (!found.isFile()) throw new Error('It is no ordinary file.')
  if (found.size > most) throw new Error('It is too large.')
  return found.size
}

/** `alloc` is that of Node's `Buffer`. */
export function createOrdinaryReader<File extends Opened, Bytes extends Uint8Array>(
  { stat, open, constants }: ReadingDisk<File>,
  { alloc }: { alloc(size: number): Bytes },
) {
  const withoutWaiting = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

  /** For who reads no more than `size` of it: some say that they are empty, and could be read for days. */
  async function openOrdinary(
    path: string,
    most?: number,
    { followsLinks = true }: Way = {},
  ): Promise<{ file: File; size: number }> {
    sizeToRead(await stat(path), most)
    // It can be another one by now.
    const file = await open(path, withoutWaiting | (followsLinks ? 0 : (constants.O_NOFOLLOW ?? 0)))
    try {
      return { file, size: sizeToRead(await file.stat(), most) }
    } catch (error) {
      await file.close()
      throw error
    }
  }

  async function readOrdinary(path: string, most?: number, way?: Way): Promise<Bytes> {
    const { file, size } = await openOrdinary(path, most, way)
    try {
      const bytes = alloc(size)
      let at = 0
      for (let read = -1; read && at < size; at += read) {
        read = (await file.read(bytes, at, size - at, at)).bytesRead
      }
      return bytes.subarray(0, at) as Bytes
    } finally {
      await file.close()
    }
  }

  return {
    openOrdinary,
    readOrdinary,
    readOrdinaryText: async (path: string, most?: number) => (await readOrdinary(path, most)).toString(),
  }
}
