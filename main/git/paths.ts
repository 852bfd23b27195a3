/** Git, the system and pages each write a path in their own way. */
import { lstat } from 'node:fs/promises'
import { posix, win32 } from 'node:path'

const pathsOf = (system: NodeJS.Platform) => (system === 'win32' ? win32 : posix)

export function normalizeFsPath(path: string, system: NodeJS.Platform = process.platform): string {
  const short = path.replace(/^(?:\\\\|\/\/)\?[\\/]unc[\\/]/i, () => '\\\\').replace(/^(?:\\\\|\/\/)\?[\\/]/, '')
  const normal = pathsOf(system).normalize(short)
  if (normal.length <= 1 || /^[A-Za-z]:[\\/]$/.test(normal)) return normal
  return normal.replace(/[\\/]+$/, '') || normal
}

export function pathsEqual(one: string, other: string, system: NodeJS.Platform = process.platform): boolean {
  const [a, b] = [one, other].map((path) => normalizeFsPath(path, system)) as [string, string]
  return system === 'win32' ? plainWindowsPath(a) === plainWindowsPath(b) : a === b
}

const plainWindowsPath = (path: string) => path.replaceAll('\\', '/').toLowerCase()

/** What lies at a path, itself, not what it leads to. Null when there is nothing. */
export async function entryAt(path: string): Promise<'folder' | 'other' | null> {
  try {
    return (await lstat(path)).isDirectory() ? 'folder' : 'other'
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? null : 'other'
  }
}
