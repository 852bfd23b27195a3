/**
 * The folders that Engines have among the system's temporary files. Conversations don't reach equally far, so no command
 * may look through any.
 */
import { existsSync, mkdtempSync, readdirSync, rmdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** For long outputs, and for what the commands of a conversation have in their `/tmp`. */
const kinds = ['output', 'tmp'] as const
type Kind = (typeof kinds)[number]

const names = /^ridavuz-(output|tmp)-(\d+)-/

/** Of this process. */
const own = new Map<Kind, string>()

export function ownFolder(kind: Kind): string {
  const known = own.get(kind)
  if (known && existsSync(known)) return known
  // Where programs were at work that have lost their Engine, some may still be.
  if (kind === 'output') for (const left of foldersLeft(kind)) remove(left)
  const made = mkdtempSync(join(tmpdir(), `ridavuz-${kind}-${process.pid}-`))
  process.once('exit', () => remove(made))
  own.set(kind, made)
  return made
}

/** What lies in one of the folders, and stays as long as it is in here. */
export const inUse = new Set<string>()

function remove(folder: string) {
  try {
    const all = readdirSync(folder).map((name) => join(folder, name))
    for (const one of all) if (!inUse.has(one)) rmSync(one, { recursive: true, force: true })
    rmdirSync(folder)
  } catch {
    // The next Engine sees to it.
  }
}

/** All of them. This process's own are there from the first: programs that stay would see them come. */
export function temporaryFolders(): string[] {
  try {
    for (const kind of kinds) ownFolder(kind)
    return foldersThere().map(({ path }) => path)
  } catch {
    // Where none can be made, nothing is kept.
    return []
  }
}

/** What processes have left that are no more. */
export const foldersLeft = (kind: Kind): string[] =>
  foldersThere().flatMap((one) => (one.kind === kind && !runs(one.pid) ? [one.path] : []))

const foldersThere = () =>
  readdirSync(tmpdir()).flatMap((name) => {
    const [, kind, pid] = names.exec(name) ?? []
    return pid ? [{ kind, pid: Number(pid), path: join(tmpdir(), name) }] : []
  })

export function runs(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    // It does, but is somebody else's.
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
