/** What goes to a display and comes from it, as bytes. Numbers have their low byte first, as on every computer we run on. */
import { joined } from '#core/web.ts'

export const bytes = (...values: number[]) => Uint8Array.from(values)
export const halves = (...values: number[]) => new Uint8Array(Uint16Array.from(values).buffer)
export const words = (...values: number[]) => new Uint8Array(Uint32Array.from(values).buffer)
export const latin1 = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0))

/** All lengths are counted in units of four bytes. */
export const padded = (length: number) => (length + 3) & ~3

/** An answer or an event. */
export interface Packet {
  byte(at: number): number
  half(at: number): number
  /** A half that can be negative, as places are. */
  signed(at: number): number
  word(at: number): number
  bytes(from: number, length?: number): Uint8Array
  words(from: number, count: number): number[]
  text(from: number, length: number): string
}

export function packetOf(all: Uint8Array): Packet {
  const view = new DataView(all.buffer, all.byteOffset, all.byteLength)
  const word = (at: number) => view.getUint32(at, true)
  return {
    byte: (at) => view.getUint8(at),
    half: (at) => view.getUint16(at, true),
    signed: (at) => view.getInt16(at, true),
    word,
    bytes: (from, length = all.length - from) => all.subarray(from, from + length),
    words: (from, count) => Array.from({ length: count }, (_, index) => word(from + 4 * index)),
    text: (from, length) => String.fromCharCode(...all.subarray(from, from + length)),
  }
}

/** Cuts a stream into packets. `lengthOf` answers how long one is, from its first `head` bytes. */
export function createCutter(head: () => number, lengthOf: (start: Packet) => number, take: (packet: Packet) => void) {
  let parts: Uint8Array[] = []
  let held = 0
  let wanted = 0
  return (part: Uint8Array) => {
    parts.push(part)
    held += part.length
    // A picture comes in many parts, which are put together once.
    if (held < Math.max(wanted, head())) return
    let rest = parts.length === 1 ? part : joined(parts, held)
    wanted = 0
    while (rest.length >= head()) {
      const length = lengthOf(packetOf(rest))
      if (rest.length < length) {
        wanted = length
        break
      }
      const packet = packetOf(rest.subarray(0, length))
      rest = rest.subarray(length)
      take(packet)
    }
    parts = [rest]
    held = rest.length
  }
}
