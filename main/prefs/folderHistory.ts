/** The folders that the person has worked in or named, so that they are offered again. */
import { realpathSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { z } from '#core/schema.ts'
import { writePrivateFile } from '#main/files/files.ts'
import type { FolderHistory } from '#main/windows/folders.ts'
import { readRecord } from './prefFile.ts'

export interface FolderHistoryNeeds {
  userData: string
  clock: Pick<Clock, 'now'>
}

const Path = z.string().min(1)
const Recent = z.object({ folders: z.array(z.object({ path: Path, openedAt: z.number() })).max(50) })
const Named = z.object({ folders: z.array(Path) })
const Scratch = z.object({ scratchPreferred: z.boolean() })

const mostRecent = 20

/** Whether there is a folder, be it through a link. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

function canonicalFolder(path: string): string | null {
  try {
    return isFolder(path) ? realpathSync.native(path) : null
  } catch {
    return null
  }
}

/** Nothing is remembered here: another program of the same profile may have written the files. */
export function createFolderHistory({ userData, clock }: FolderHistoryNeeds): FolderHistory {
  const files = {
    recent: join(userData, 'folders.json'),
    /** Those that aren't recent any more. */
    earlier: join(userData, 'earlier-folders.json'),
    picked: join(userData, 'picked-folders.json'),
    scratch: join(userData, 'scratch-preferred.json'),
  }
  const recent = () => readRecord(files.recent, Recent)?.folders ?? []
  const named = (file: string) => readRecord(file, Named)?.folders ?? []
  function addTo(file: string, paths: readonly string[]) {
    const folders = [...paths, ...named(file).filter((other) => !paths.includes(other))]
    writePrivateFile(file, JSON.stringify({ folders }, null, 2))
  }
  const scratchPreferred = () => readRecord(files.scratch, Scratch)?.scratchPreferred ?? false

  return {
    canonicalFolder,
    // One that is gone for now, as on a disk that isn't plugged in, keeps its place in the file.
    recentFolders: () => recent().flatMap(({ path }) => (isFolder(path) ? [path] : [])),
    recordRecentFolder(path) {
      const others = recent().filter((entry) => entry.path !== path)
      const folders = [{ path, openedAt: clock.now() }, ...others]
      const older = folders.splice(mostRecent).map(({ path }) => path)
      if (older.length > 0) addTo(files.earlier, older)
      writePrivateFile(files.recent, JSON.stringify({ folders }, null, 2))
    },
    wasOpened: (folder) => recent().some(({ path }) => path === folder) || named(files.earlier).includes(folder),
    pickedFolders: () => named(files.picked).filter(isFolder),
    recordPickedFolder: (path) => addTo(files.picked, [path]),
    scratchPreferred,
    setScratchPreferred(preferred) {
      if (preferred === scratchPreferred()) return
      writePrivateFile(files.scratch, JSON.stringify({ scratchPreferred: preferred }))
    },
  }
}
