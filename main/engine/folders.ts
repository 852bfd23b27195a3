/** Telling whether two paths lead to the same folder. */
import { accessSync, constants, realpathSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

/** The real path of the longest beginning that exists, followed by the rest; unchanged when nothing of it exists. */
export function nearestRealPath(path: string): string {
  const rest: string[] = []
  for (let at = path; ; at = dirname(at)) {
    try {
      return join(realpathSync.native(at), ...rest)
    } catch {
      if (dirname(at) === at) return path
      rest.unshift(basename(at))
    }
  }
}

/** The same text for every path that leads to a folder. */
export function folderKey(path: string) {
  const real = nearestRealPath(path)
  return process.platform === 'win32' ? real.toLowerCase() : real
}

export function sameFolder(a: string, b: string) {
  try {
    const [one, other] = [realpathSync.native(a), realpathSync.native(b)]
    return process.platform === 'win32' ? one.toLowerCase() === other.toLowerCase() : one === other
  } catch {
    return false
  }
}

export function isMissingFolder(path: string) {
  try {
    return !statSync(path).isDirectory()
  } catch {
    return true
  }
}

/** No program can start there: it is gone, or we have no right to enter it. */
export function isClosedFolder(path: string) {
  try {
    accessSync(path, constants.R_OK | constants.X_OK)
    return isMissingFolder(path)
  } catch {
    return true
  }
}
