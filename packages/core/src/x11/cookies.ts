/** Where a display listens, and the cookie by which it knows the person's programs. */
import { joined } from '#core/web.ts'
import { bytes, latin1 } from './packets.ts'

export type DisplayPlace = { path: string } | { host: string; port: number }

/** ":0", "unix:1.0" or "localhost:10"; null for what names no display. */
export function displayPlace(name: string): { number: number; place: DisplayPlace } | null {
  const found = /^(.*):(\d{1,5})(?:\.\d+)?$/.exec(name)
  if (!found) return null
  const [, host, digits] = found
  const number = Number(digits)
  if (!host || host === 'unix') return { number, place: { path: `/tmp/.X11-unix/X${number}` } }
  return { number, place: { host, port: 6000 + number } }
}

const method = 'MIT-MAGIC-COOKIE-1'
const anyHost = 0xffff
const thisHost = 0x100

/** The cookie for a display, out of the person's file: the one made for this computer before one made for any. */
export function findCookie(file: Uint8Array, host: string, number: number): Uint8Array | null {
  let at = 0
  const half = () => {
    at += 2
    return ((file[at - 2] ?? 0) << 8) | (file[at - 1] ?? 0)
  }
  const part = () => {
    const length = half()
    at += length
    return file.subarray(at - length, at)
  }
  const text = () => String.fromCharCode(...part())
  let best: { rank: number; cookie: Uint8Array } | null = null
  while (at < file.length) {
    const family = half()
    const [address, display, name] = [text(), text(), text()]
    const cookie = part()
    if (at > file.length) break
    if (name !== method || (display !== '' && display !== `${number}`)) continue
    const rank = family === thisHost && address === host ? 2 : family === anyHost ? 1 : 0
    if (!best || rank > best.rank) best = { rank, cookie }
  }
  return best?.cookie ?? null
}

/** A file of cookies for a display of our own. Some programs look for their computer's name, others only for any. */
export function cookieFile(host: string, number: number, cookie: Uint8Array): Uint8Array {
  const half = (value: number) => bytes(value >> 8, value)
  const part = (value: Uint8Array) => joined([half(value.length), value])
  const entry = (family: number, address: string) =>
    joined([half(family), part(latin1(address)), part(latin1(`${number}`)), part(latin1(method)), part(cookie)])
  return joined([entry(thisHost, host), entry(anyHost, '')])
}

export const cookieMethod = latin1(method)
