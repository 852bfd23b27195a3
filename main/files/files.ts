/**
 * The host's own files. They hold keys, drafts of settings and lists of folders, so each is readable by this person
 * alone, and each is replaced whole: who reads sees the old text or the new one, never a half.
 */
import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

/** Makes a folder that only this person may enter, with those above it. */
export function makePrivateFolder(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
}

/** Writes a file that only this person may read. Throws when that fails; the old text then still stands. */
export function writePrivateFile(path: string, content: string | Uint8Array) {
  const written = writeBeside(path, content)
  try {
    renameSync(written, path)
  } catch (error) {
    removeFile(written)
    throw error
  }
}

/** Writes the content into a new file beside `path` and answers its name. */
export function writeBeside(path: string, content: string | Uint8Array) {
  makePrivateFolder(dirname(path))
  const beside = `${path}.${process.pid}.${randomBytes(6).toString('hex')}.tmp`
  try {
    writeFileSync(beside, content, { flag: 'wx', mode: 0o600 })
  } catch (error) {
    removeFile(beside)
    throw error
  }
  return beside
}

/** Removes a file if it is there and can be removed. */
export function removeFile(path: string) {
  try {
    rmSync(path, { force: true })
  } catch {
    // It stays; whoever reads it judges what it says.
  }
}

/** The text of one of our files; null when it is missing, no file, unreadable or longer than `limit` bytes. */
export function readOwnFile(path: string, limit = 4 * 1024 * 1024): string | null {
  try {
    const found = statSync(path)
    return found.isFile() && found.size <= limit ? readFileSync(path, 'utf8') : null
  } catch {
    return null
  }
}

/**
 * The same for a file that holds a key. When others than this person could have read or written it, what it says
 * can't be trusted and its key is no secret any more: it is removed unread.
 */
export function readKeyFile(path: string, system: NodeJS.Platform = process.platform): string | null {
  try {
    if (system === 'win32' || (statSync(path).mode & 0o077) === 0) return readOwnFile(path)
  } catch {
    return null
  }
  removeFile(path)
  return null
}
