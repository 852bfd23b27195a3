/**
 * Reads the files of a LevelDB database while its owner uses it, as far as finding one key needs: the tables with what
 * was stored earlier, and the logs with what came since. Whatever doesn't read is left out; nothing is ever written.
 */
import { readVarint32, readVarint64 } from './bytes.ts'
import { snappyDecompress } from './snappy.ts'

/** Called for each record: a value, or (then empty) a deletion. Of one key, the highest sequence holds. */
export type Visit = (sequence: bigint, isValue: boolean, key: Uint8Array, value: Uint8Array) => void

const footerSize = 48
const tableMagic = 0xdb4775248b80fb57n
const logBlock = 32_768
const nothing: Uint8Array = new Uint8Array()

const view = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

interface Handle {
  offset: number
  size: number
  next: number
}

function readHandle(bytes: Uint8Array, at: number): Handle | null {
  const offset = readVarint64(bytes, at)
  const size = offset && readVarint64(bytes, offset.next)
  return size && { offset: Number(offset.value), size: Number(size.value), next: size.next }
}

export function readLevelDbTable(file: Uint8Array, visit: Visit) {
  if (file.length < footerSize || view(file).getBigUint64(file.length - 8, true) !== tableMagic) return
  const other = readHandle(file, file.length - footerSize)
  const index = other && readHandle(file, other.next)
  if (!index || index.next > file.length - 8) return
  const blocks: Handle[] = []
  readBlockEntries(readTableBlock(file, index.offset, index.size) ?? nothing, (_, value) => {
    const handle = readHandle(value, 0)
    if (handle) blocks.push(handle)
  })
  for (const { offset, size } of blocks) {
    readBlockEntries(readTableBlock(file, offset, size) ?? nothing, (key, value) => {
      if (key.length < 8) return
      const mark = view(key).getBigUint64(key.length - 8, true)
      const kind = mark & 0xffn
      if (kind <= 1n) visit(mark >> 8n, kind === 1n, key.subarray(0, -8), kind === 1n ? value : nothing)
    })
  }
}

/** A block with its compression undone. The byte behind it names that; four more are a checksum. */
export function readTableBlock(file: Uint8Array, offset: number, size: number): Uint8Array | null {
  if (!Number.isSafeInteger(offset) || !Number.isSafeInteger(size) || offset + size + 5 > file.length) return null
  const block = file.subarray(offset, offset + size)
  const packing = file[offset + size]
  if (packing === 0) return block
  return packing === 1 ? snappyDecompress(block) : null
}

/** Each key says how much of the one before it begins with. */
export function readBlockEntries(block: Uint8Array, visit: (key: Uint8Array, value: Uint8Array) => void) {
  if (block.length < 4) return
  const end = block.length - 4 - 4 * view(block).getUint32(block.length - 4, true)
  let key = nothing
  for (let at = 0; at < end; ) {
    const shared = readVarint32(block, at)
    const own = shared && readVarint32(block, shared.next)
    const length = own && readVarint32(block, own.next)
    if (!length || shared.value > key.length || length.next + own.value + length.value > end) return
    const value = length.next + own.value
    key = Buffer.concat([key.subarray(0, shared.value), block.subarray(length.next, value)])
    at = value + length.value
    visit(key, block.subarray(value, at))
  }
}

export function readLevelDbLog(file: Uint8Array, visit: Visit) {
  /** The pieces so far of a record that didn't fit into one block. */
  let pieces: Uint8Array[] | null = null
  for (let start = 0; start < file.length; start += logBlock) {
    const block = file.subarray(start, start + logBlock)
    for (let at = 0; at + 7 <= block.length; ) {
      const size = view(block).getUint16(at + 4, true)
      const kind = block[at + 6]
      const data = block.subarray(at + 7, at + 7 + size)
      if (kind === 0 || data.length < size) break
      at += 7 + size
      if (kind === 1) readWriteBatch(data, visit)
      else if (kind === 4 && pieces) readWriteBatch(Buffer.concat([...pieces, data]), visit)
      if (kind === 2) pieces = [data]
      else if (kind === 3 && pieces) pieces.push(data)
      else pieces = null
    }
  }
}

/** Changes that were made in one step, numbered from the first one's sequence. */
export function readWriteBatch(batch: Uint8Array, visit: Visit) {
  if (batch.length < 12) return
  let sequence = view(batch).getBigUint64(0, true)
  let at = 12
  const take = () => {
    const size = readVarint32(batch, at)
    if (!size || size.next + size.value > batch.length) return null
    at = size.next + size.value
    return batch.subarray(size.next, at)
  }
  for (let left = view(batch).getUint32(8, true); left > 0 && at < batch.length; left--) {
    const kind = batch[at++]!
    const key = kind <= 1 ? take() : null
    const value = kind === 1 && key ? take() : nothing
    if (!key || !value) return
    visit(sequence++, kind === 1, key, value)
  }
}
