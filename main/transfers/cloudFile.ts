/** Files of a cloud run as a page hands them over: their bytes, and where in a chosen folder they may go. */
import { createHash } from 'node:crypto'
import { resolve, sep } from 'node:path'
import type { CloudFile } from '#core/records/files.ts'

export const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')

/** Null when the text is no base64. */
export const decodeBase64 = (text: string) => (/^[A-Za-z0-9+/]*={0,2}$/.test(text) ? Buffer.from(text, 'base64') : null)

/** The bytes, if they are what the file says of itself. */
export function decodeCloudFile({ content, encoding, size, revision }: CloudFile): Buffer | null {
  const bytes = encoding === 'base64' ? decodeBase64(content) : Buffer.from(content, 'utf8')
  const fits = bytes && (size === null || size === bytes.length) && (revision === null || revision === sha256(bytes))
  return fits ? bytes : null
}

/** Where a file belongs in `folder`; null when its path could lead anywhere else, on whatever system. */
export function cloudFileTarget(folder: string, path: string): string | null {
  const inside = path.replace(/^\/+/, '')
  if (inside.includes('\0') || /^[A-Za-z]:/.test(inside)) return null
  const parts = inside.split(/[/\\]/)
  if (parts.some((part) => part === '' || part === '.' || part === '..')) return null
  const root = resolve(folder)
  const target = resolve(root, ...parts)
  return target.startsWith(root.endsWith(sep) ? root : root + sep) ? target : null
}

/** The last part of a path, whatever system it comes from. */
export const lastSegment = (path: string) => path.split(/[/\\]/).filter(Boolean).at(-1) ?? ''
