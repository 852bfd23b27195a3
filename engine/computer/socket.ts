/** The Engine's end of a WebSocket, as much of it as the host needs for a screen: bytes, either way, until one of them ends. */
import { createHash } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'

export interface Socket {
  send(bytes: Buffer): void
  end(): void
}

const kinds = { binary: 2, close: 8, ping: 9, pong: 10 }
/** Who watches says little. */
const longest = 64 * 1024

/** With the key that the other end has sent. */
export function greeting(key: string): string {
  const accept = createHash('sha1').update(`${key}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`).digest('base64')
  const upgrade = 'connection: upgrade\r\nupgrade: websocket'
  return `HTTP/1.1 101 Switching Protocols\r\n${upgrade}\r\nsec-websocket-accept: ${accept}\r\n\r\n`
}

function headOf(kind: number, { length }: Buffer): Buffer {
  const head = Buffer.alloc(length < 126 ? 2 : length < 65_536 ? 4 : 10)
  head[0] = 0x80 | kind
  head[1] = length < 126 ? length : length < 65_536 ? 126 : 127
  if (head.length === 4) head.writeUInt16BE(length, 2)
  if (head.length === 10) head.writeBigUInt64BE(BigInt(length), 2)
  return head
}

/** A picture is large: it isn't copied for its head. */
export function sendFrame(stream: Duplex, kind: number, body: Buffer) {
  stream.cork()
  stream.write(headOf(kind, body))
  stream.write(body)
  stream.uncork()
}

/** Null where nobody asks for a WebSocket. */
export function acceptSocket(
  { headers }: IncomingMessage,
  stream: Duplex,
  { hear, ended }: { hear(bytes: Buffer): void; ended(): void },
): Socket | null {
  const key = headers['sec-websocket-key']
  if (headers.upgrade?.toLowerCase() !== 'websocket' || !key) return null
  stream.write(greeting(key))

  const end = () => void stream.end(headOf(kinds.close, Buffer.alloc(0)), () => stream.destroy())
  let held = Buffer.alloc(0)
  function take(): boolean {
    if (held.length < 6) return false
    const kind = held[0]! & 0x0f
    const short = held[1]! & 0x7f
    const from = short === 126 ? 4 : 2
    if (held.length < from + 4) return false
    const length = short === 126 ? held.readUInt16BE(2) : short
    // Whole and masked, as every message of a client is that is this short.
    const isSound = held[0]! >> 4 === 8 && held[1]! >> 7 === 1 && short < 127 && length <= longest
    if (!isSound || ![kinds.binary, kinds.ping, kinds.pong].includes(kind)) {
      end()
      return false
    }
    if (held.length < from + 4 + length) return false
    const mask = held.subarray(from, from + 4)
    const body = Buffer.from(held.subarray(from + 4, from + 4 + length)).map((byte, at) => byte ^ mask[at % 4]!)
    held = held.subarray(from + 4 + length)
    if (kind === kinds.ping) sendFrame(stream, kinds.pong, Buffer.from(body))
    if (kind === kinds.binary) hear(Buffer.from(body))
    return true
  }
  stream.on('data', (chunk: Buffer) => {
    held = Buffer.concat([held, chunk])
    while (!stream.writableEnded && take());
  })
  stream.on('end', end)
  stream.on('close', ended)
  return {
    send: (bytes) => void (stream.writableEnded || sendFrame(stream, kinds.binary, bytes)),
    end,
  }
}
