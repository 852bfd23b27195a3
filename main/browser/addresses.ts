/** What counts as an address here, and how one is read that the person has typed. */
import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { parseUrl, type Url } from '#core/web.ts'
import { partitionPrefix } from '#main/browserPrefs/browserPrefs.ts'

const longest = 2048

/** Of the application's own pages; foreign ones have no business there. */
const ownHost = /(^|\.)ridavuz\.invalid\.?$/i

export function readWebUrl(text: string): Url | null {
  const url = parseUrl(text)
  const isWeb = !!url && /^https?:$/.test(url.protocol) && !!url.hostname && !url.username && !url.password
  return isWeb && !ownHost.test(url.hostname) ? url : null
}

const neverScheme = /^(javascript|data|file|app|blob|about|view-source|vbscript|chrome|devtools):/i
const anyScheme = /^[a-z][a-z0-9+.-]*:/i
const hostAndPort = /^[^\s/:@]+:\d{1,5}([/?#]|$)/
const localHost = /^(localhost|127\.0\.0\.1|\[::1\]|0\.0\.0\.0)$|\.localhost$/i

export type Address = { url: string } | { problem: 'invalid' | 'blocked' }

/** There is no search: a word without a dot is no address. */
export function normalizeAddress(text: string): Address {
  const input = text.trim()
  if (!input || input.length > longest || /[\0-\x1f\x7f]/.test(input)) return { problem: 'invalid' }
  if (neverScheme.test(input)) return { problem: 'blocked' }
  if (anyScheme.test(input) && !hostAndPort.test(input)) {
    const url = readWebUrl(input)
    return url ? { url: url.href } : { problem: /^https?:/i.test(input) ? 'invalid' : 'blocked' }
  }
  if (/\s/.test(input)) return { problem: 'invalid' }
  const rest = input.replace(/^\/+/, '')
  const url = readWebUrl(`https://${rest}`)
  if (!url) return { problem: 'invalid' }
  const host = url.hostname
  const isLocal = localHost.test(host.replace(/\.+$/, ''))
  const hasPort = url.port !== '' || /^[^/?#]*:\d+([/?#]|$)/.test(rest)
  if (!host.includes('.') && !host.startsWith('[') && !isLocal && !hasPort) return { problem: 'invalid' }
  const final = isLocal ? readWebUrl(`http://${rest}`) : url
  return final ? { url: final.href } : { problem: 'invalid' }
}

/** Text of a page for one line of ours: nothing in it moves or hides the rest. */
export const cleanText = (text: string, limit: number) =>
  text
    .replace(/[\0-\x1f\x7f-\x9f\u200b-\u200f\u202a-\u202e\u2066-\u2069]/g, ' ')
    .trim()
    .slice(0, limit)

/** Each folder has sign-ins of its own. One that was made anew at the same place is another. */
export function partitionName(folder: string | null): string {
  const hash = createHash('sha256')
    .update(`pqozyyr-htpqdmz-e0\0${folderKey(folder)}`)
    .digest('hex')
  return partitionPrefix + hash.slice(0, 32)
}

function folderKey(folder: string | null): string {
  if (folder === null) return 'none'
  try {
    return `folder\0${statSync(folder, { bigint: true }).ino}\0${folder}`
  } catch {
    return `gone\0${folder}`
  }
}
