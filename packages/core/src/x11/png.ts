/** A picture of a screen as a file that everybody can show. */
import { joined } from '#core/web.ts'
import { latin1 } from './packets.ts'

export interface Pixels {
  width: number
  height: number
  /** Four bytes each: blue, green, red and nothing. */
  pixels: Uint8Array
}

/** What the runtime does quicker than we could. */
export interface Packing {
  /** As zlib does. */
  pack(bytes: Uint8Array): Promise<Uint8Array>
  /** CRC-32. */
  checksum(bytes: Uint8Array): number
}

const signature = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a)

const number = (value: number) => Uint8Array.of(value >>> 24, value >>> 16, value >>> 8, value)

export async function makePng({ width, height, pixels }: Pixels, { pack, checksum }: Packing): Promise<Uint8Array> {
  const part = (kind: string, ...body: Uint8Array[]) => {
    const all = joined([latin1(kind), ...body])
    return joined([number(all.length - 4), all, number(checksum(all))])
  }
  const row = 3 * width + 1
  const lines = new Uint8Array(row * height)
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
  // Eight bits each of red, green and blue.
  const kind = Uint8Array.of(8, 2, 0, 0, 0)
  const head = part('IHDR', number(width), number(height), kind)
  return joined([signature, head, part('IDAT', await pack(lines)), part('IEND')])
}
