/** Unpacks a block in the Snappy format: what to write, and what to repeat of what was written. */
import { readVarint32 } from './bytes.ts'

const limit = 4 * 1024 * 1024

/** Null for anything that isn't such a block, or unpacks to more than 4 MiB. */
export function snappyDecompress(packed: Uint8Array): Uint8Array | null {
  const length = readVarint32(packed, 0)
  if (!length || length.value > limit) return null
  const out = new Uint8Array(length.value)
  let from = length.next
  let to = 0
  /** A number of 1 to 4 bytes, the lowest first; NaN past the end. */
  const take = (bytes: number) => {
    let value = 0
    for (let byte = 0; byte < bytes; byte++) value += (packed[from++] ?? Number.NaN) * 2 ** (8 * byte)
    return value
  }

  while (from < packed.length) {
    const tag = take(1)
    const kind = tag & 3
    if (kind === 0) {
      const short = tag >> 2
      const size = (short < 60 ? short : take(short - 59)) + 1
      if (!(from + size <= packed.length && to + size <= out.length)) return null
      out.set(packed.subarray(from, from + size), to)
      from += size
      to += size
    } else {
      const size = kind === 1 ? ((tag >> 2) & 7) + 4 : (tag >> 2) + 1
      const back = kind === 1 ? (tag >> 5) * 256 + take(1) : take(kind === 2 ? 2 : 4)
      if (!(back > 0 && back <= to && to + size <= out.length)) return null
      // Byte by byte: it may repeat what it has just written.
      for (const end = to + size; to < end; to++) out[to] = out[to - back]!
    }
  }
  return to === out.length ? out : null
}
