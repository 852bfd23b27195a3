import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { absoluteEntries } from './environment.ts'

/**
 * Where a program lies, by name or as it is: an absolute path, or null. Only the absolute entries of `path` count, so that
 * a program of the same name in the folder that somebody opened is never the one that runs.
 */
export async function findProgram(name: string, path: string): Promise<string | null> {
  if (isAbsolute(name)) return (await isProgram(name)) ? name : null
  const names = process.platform === 'win32' ? [`${name}.exe`, `${name}.cmd`] : [name]
  for (const folder of absoluteEntries(path)) {
    for (const each of names) {
      const file = join(folder, each)
      if (await isProgram(file)) return file
    }
  }
  return null
}

export async function isProgram(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK)
    return (await stat(file)).isFile()
  } catch {
    return false
  }
}
