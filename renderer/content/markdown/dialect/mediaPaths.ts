/** Which files of this computer a message may show. */
import { mediaTypeForPath } from '#renderer/foundation/attachments/mediaTypes.ts'
import { hasControlCharacter, percentDecoded } from './linkTargets.ts'

const longestPath = 4096
const drivePath = /^[A-Za-z]:[\\/]/

/** The path of a picture, sound or film; null for addresses, hidden files and whatever leads upwards. */
export function safeLocalMediaPath(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > longestPath) return null
  // The parser encodes the backslashes of a Windows path. Anywhere else an encoded slash hides something.
  if (/%2f|%5c/i.test(value) && !/^[A-Za-z]:/.test(value)) return null
  const decoded = percentDecoded(value)
  if (!decoded) return null

  const isOnDrive = drivePath.test(decoded)
  const written = isOnDrive ? decoded.replaceAll('\\', '/') : decoded
  const hasScheme = !isOnDrive && /^[^/]*:/.test(written)
  if (hasScheme || /[\\?#]|\/\//.test(written) || hasControlCharacter(written)) return null

  const path = written.replace(/^(?:\.\/)+/, '')
  return mediaTypeForPath(path) && !/(?:^|\/)\./.test(path) ? path : null
}

/** Null for an absolute path outside the folder. */
export function relativeToWorkspace(path: string, root: string | null | undefined): string | null {
  if (!/^(?:[A-Za-z]:)?\//.test(path)) return path
  if (!root) return null
  const start = `${root.replaceAll('\\', '/').replace(/\/+$/, '')}/`
  return path.startsWith(start) ? path.slice(start.length) || null : null
}
