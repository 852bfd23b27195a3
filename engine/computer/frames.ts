/** What a screen of our own shows: it keeps its pixels in a file. Four bytes each: blue, green, red and nothing. */
import { open } from 'node:fs/promises'
import { promisify } from 'node:util'
import { crc32, deflate } from 'node:zlib'
import { screenFile } from '#core/x11/pictures.ts'

export interface Frame {
  width: number
  height: number
  pixels: Buffer
}

export interface Frames {
  readonly width: number
  readonly height: number
  read(): Promise<Frame>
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
    async read() {
      const all = Buffer.allocUnsafe(line * height)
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

function part(kind: string, body: Buffer): Buffer {
  const all = Buffer.alloc(12 + body.length)
  all.writeUInt32BE(body.length, 0)
  all.write(kind, 4, 'latin1')
  body.copy(all, 8)
  all.writeUInt32BE(crc32(all.subarray(4, 8 + body.length)), 8 + body.length)
  return all
}

export async function pngOf({ width, height, pixels }: Frame): Promise<Buffer> {
  const head = Buffer.alloc(13)
  head.writeUInt32BE(width, 0)
  head.writeUInt32BE(height, 4)
  // Eight bits each of red, green and blue.
  head.set([8, 2, 0, 0, 0], 8)
  const row = 3 * width + 1
  const lines = Buffer.alloc(row * height)
  for (let y = 0; y < height; y++) {
    // Each line as its difference to the one above: most of a screen is alike from top to bottom.
    let to = y * row
    lines[to++] = y ? 2 : 0
    let at = 4 * width * y
    const above = y ? 4 * width : 0
    for (let x = 0; x < width; x++, at += 4) {
      for (let colour = 2; colour >= 0; colour--) {
        lines[to++] = pixels[at + colour]! - (above ? pixels[at + colour - above]! : 0)
      }
    }
  }
  const signature = Buffer.from('89504e470d0a1a0a', 'hex')
  return Buffer.concat([
    signature,
    part('IHDR', head),
    part('IDAT', await pack(lines, { level: 4 })),
    part('IEND', Buffer.alloc(0)),
  ])
}
