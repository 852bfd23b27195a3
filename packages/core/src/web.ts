/** What Node and browsers both have, though the language itself doesn't. */
const shared = globalThis as unknown as {
  URL: new (text: string, base?: string | Url) => Url
  TextEncoder: new () => { encode(text: string): Uint8Array }
  TextDecoder: new (label: 'utf-8', options: { fatal: boolean }) => { decode(bytes: Uint8Array): string }
  atob(base64: string): string
  btoa(binary: string): string
}

/** The `URL` of whoever compiles this: that of Node in the host, that of the page in pages. */
export type Url = typeof globalThis extends { URL: new (...values: never[]) => infer Real } ? Real : PlainUrl

interface PlainUrl {
  href: string
  readonly origin: string
  protocol: string
  username: string
  password: string
  hostname: string
  port: string
  pathname: string
  search: string
  hash: string
  readonly searchParams: { set(name: string, value: string): void }
}

export function parseUrl(text: string, base?: string | Url): Url | null {
  try {
    return new shared.URL(text, base)
  } catch {
    return null
  }
}

export const encodeUtf8 = (text: string) => new shared.TextEncoder().encode(text)

/** Throws when the bytes are no UTF-8. */
export const decodeUtf8 = (bytes: Uint8Array) => new shared.TextDecoder('utf-8', { fatal: true }).decode(bytes)

/** How many bytes a text takes as UTF-8. */
export const utf8Length = (text: string) => encodeUtf8(text).length

/** Text as base64url without padding, by way of UTF-8. */
export function toBase64Url(text: string) {
  let binary = ''
  for (const byte of encodeUtf8(text)) binary += String.fromCharCode(byte)
  return shared.btoa(binary).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
}

/** Of either alphabet, a character for each byte. Throws when the text is no Base64. */
export const decodeBase64 = (encoded: string) => shared.atob(encoded.replaceAll('-', '+').replaceAll('_', '/'))

/** Throws when the text is no base64url or its bytes are no UTF-8. */
export function fromBase64Url(encoded: string) {
  const binary = decodeBase64(encoded)
  return decodeUtf8(Uint8Array.from(binary, (character) => character.charCodeAt(0)))
}

export function joined(parts: readonly Uint8Array[], size = parts.reduce((sum, { length }) => sum + length, 0)) {
  const all = new Uint8Array(size)
  let at = 0
  for (const part of parts) {
    all.set(part, at)
    at += part.length
  }
  return all
}
