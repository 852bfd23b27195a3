/** Folders as the person chooses among them. */
import { recentFolderEntries } from '#renderer/foundation/state/list/folders.ts'

/** Equal for two spellings of one folder: macOS keeps some of them below "/private", and names them without it too. */
export const folderKey = (path: string): string =>
  path.replace(/^\/private(?=\/(?:var|tmp|etc)(?:\/|$))/, '').replace(/(?<=.)[\\/]+$/, '')

const longestParent = 36

/** Its name, and where it lies in few enough words for a second line; that is empty at the top of a disk. */
export function splitFolder(path: string): { name: string; parent: string } {
  const [entry] = recentFolderEntries([path])
  const parent = [...(entry?.parent && entry.parent !== '/' ? entry.parent : '')]
  const short = parent.length > longestParent ? [...parent.slice(0, 14), '…', ...parent.slice(-20)] : parent
  return { name: entry?.name ?? '', parent: short.join('') }
}

/** Each folder once, and the current one as the window spells it. The scratch folder is none of them. */
export function distinctFolders(paths: readonly string[], current: string | null, scratch?: string): string[] {
  const byKey = new Map<string, string>()
  for (const path of paths) {
    const key = folderKey(path.trim())
    if (key && (!byKey.has(key) || path === current)) byKey.set(key, path)
  }
  if (scratch) byKey.delete(folderKey(scratch))
  return [...byKey.values()]
}

export function matchFolders(paths: readonly string[], search: string): string[] {
  const wanted = search.trim().toLowerCase()
  return paths.filter((path) => path.toLowerCase().includes(wanted)).slice(0, 8)
}
