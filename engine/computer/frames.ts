/** What a screen of our own shows: it keeps its pixels in a file. Four bytes each: blue, green, red and nothing. */
import { open } from 'node:fs/promises'
import { promisify } from 'node:util'
import { crc32, deflate } from 'node:zlib'
import { makePng } from '#core/x11/png.ts'
import { screenFile } from '#core/x11/pictures.ts'

export interface Frame {
  width: number
  height: number
  pixels: Buffer
}

export interface Frames {
  readonly width: number
  readonly height: number
  /** `into`: the pixels of an older picture that nobody needs any more. Fresh memory costs more than the picture itself. */
  read(into?: Buffer): Promise<Frame>
  end(): Promise<void>
}

export async function openFrames(path: string): Promise<Frames> {
  const file = await open(path)
  const start = Buffer.alloc(100)
  await file.read(start, 0, start.length, 0)
  const { from, width, height, line } = screenFile(start)
  return {
    width,
    height,
    async read(into) {
      const size = line * height
      const all = into?.length === size ? into : Buffer.allocUnsafe(size)
      await file.read(all, 0, all.length, from)
      const row = 4 * width
      if (line === row) return { width, height, pixels: all }
      return {
        width,
        height,
        pixels: Buffer.concat(Array.from({ length: height }, (_, y) => all.subarray(y * line, y * line + row))),
      }
    },
    end: () => file.close(),
  }
}

const pack = promisify(deflate)

export const pngOf = (frame: Frame) => makePng(frame, { pack: (bytes) => pack(bytes, { level: 4 }), checksum: crc32 })
