/** Numbers as LevelDB and Snappy write them. */

export interface ReadNumber<Value> {
  value: Value
  /** Where the next thing begins. */
  next: number
}

/** Seven bits a byte, the lowest first; the highest bit says that more follow. Null when it doesn't end in time. */
function readVarint(bytes: Uint8Array, at: number, most: number): ReadNumber<bigint> | null {
  let value = 0n
  for (let read = 0; read < most && at + read < bytes.length; read++) {
    const byte = bytes[at + read]!
    value |= BigInt(byte & 0x7f) << BigInt(7 * read)
    if (byte < 0x80) return { value, next: at + read + 1 }
  }
  return null
}

export function readVarint32(bytes: Uint8Array, at: number): ReadNumber<number> | null {
  const found = readVarint(bytes, at, 5)
  return found && { value: Number(BigInt.asUintN(32, found.value)), next: found.next }
}

export const readVarint64 = (bytes: Uint8Array, at: number) => readVarint(bytes, at, 10)
