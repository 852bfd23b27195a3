/** Paths of this computer, however they are written. */
import { isMac } from '#renderer/foundation/state/shared/platform.ts'

export { pathBaseName as folderBaseName } from '#renderer/foundation/state/list/folders.ts'

/** Equal for two ways of writing one path. */
export function pathKey(path: string, ignoresCase = isMac): string {
  const plain = path
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\/\/\?\/UNC\//i, '//')
    .replace(/^\/\/\?\//, '')
  let end = plain.length
  while (end > 1 && plain[end - 1] === '/') end--
  const key = plain.slice(0, end)
  const isWindows = /^(?:[a-z]:(?:\/|$)|\/\/)/i.test(key)
  return isWindows || (ignoresCase && key.startsWith('/')) ? key.toLowerCase() : key
}

export const samePath = (one: string, other: string): boolean => pathKey(one) === pathKey(other)

const holds = (outer: string, inner: string) => inner.startsWith(outer.endsWith('/') ? outer : `${outer}/`)

/** The path is the folder or lies in it. `either`: or the folder lies in the path. */
export function pathWithin(folder: string, path: string, either = false): boolean {
  const [outer, inner] = [pathKey(folder), pathKey(path)]
  return outer === inner || holds(outer, inner) || (either && holds(inner, outer))
}
