/** Takes files back to what they were before an agent has changed them, as long as they still are what it has left. */
import { FileConflict } from '#engine/workspace/files.ts'
import {
  linkRevision,
  makeFolder,
  makeLink,
  removeEmptyFolders,
  removeLink,
  statsAt,
  targetOf,
} from '#engine/workspace/names.ts'
import { type Inside, PathRefused } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { Copies } from './copies.ts'
import type { Beside, CallRecord, ChangedFile } from './records.ts'

/** One file's way back. */
export interface Step {
  path: string
  /** SHA-256 of what lies there now, as `ChangedFile` has it; null for nothing. */
  now: string | null
  /** Where what it was before is kept; null where there was nothing. */
  before: (Pick<ChangedFile, 'executable' | 'mode' | 'wasLink'> & { owner: Owner; name: number }) | null
  /** Whether it can be run has changed as well. */
  isMode?: boolean
  /** What was changed there was found by comparing, so some of it may be the person's. */
  isFound?: boolean
}

type Owner = Pick<CallRecord, 'thread' | 'call'>

/** What a name stands for. Without a mode it is as any new file. */
type Content = { bytes: Buffer; mode?: number | undefined } | { target: string }

export const wayBack = (owner: CallRecord, file: ChangedFile): Step['before'] | undefined => {
  if (file.change === 'added') return null
  // It had to make room for newer ones, or was never kept.
  if (file.kept === null || !owner.size) return undefined
  const { executable, mode, wasLink } = file
  return {
    owner,
    name: file.kept,
    ...(executable && { executable }),
    ...(mode && { mode }),
    ...(wasLink && { wasLink }),
  }
}

/** What lies at a name now; null when there is nothing, or a folder. Undefined when nobody may look. */
export async function revisionNow(files: Workspaces['files'], inside: Inside, path: string) {
  const target = await targetOf(inside, path)
  if (target !== null) return linkRevision(target)
  if ((await statsAt(inside, path))?.isDirectory()) return null
  try {
    return (await files.revisionOf(inside, await inside.find(path, true)))?.revision ?? null
  } catch (error) {
    if (error instanceof PathRefused || error instanceof FileConflict) return undefined
    throw error
  }
}

export class CopyGone extends Error {}

export function createRestore({ files, copies }: { files: Workspaces['files']; copies: Copies }) {
  async function contentFor({ before, path }: Step): Promise<Content | null> {
    if (!before) return null
    const bytes = await copies.read(before.owner, before.name)
    if (!bytes) throw new CopyGone(`What ${path} was before is not kept any more.`)
    if (before.wasLink) return { target: bytes.toString() }
    return { bytes, mode: before.mode ?? (before.executable ? 0o755 : undefined) }
  }

  /** Puts something in the place of what lies there, or nothing. Answers its revision. */
  async function replace(inside: Inside, path: string, now: string | null, to: Content | null) {
    const target = await targetOf(inside, path)
    if (target !== null) {
      if (linkRevision(target) !== now) throw new FileConflict('changed', `${path} has changed meanwhile.`)
      await removeLink(inside, path, target)
    }
    // A file takes the place of another without a gap.
    const isFile = to !== null && 'bytes' in to
    const old = target === null ? now : null
    if (old !== null && !isFile) await files.remove(inside, path, old)
    if (!to) return null
    try {
      if (isFile) return (await files.write(inside, path, to.bytes, old, to.mode)).revision
      await makeLink(inside, path, to.target)
      return linkRevision(to.target)
    } catch (error) {
      if (target !== null) await makeLink(inside, path, target).catch(() => {})
      throw error
    }
  }

  /** As it lies there. */
  async function contentAt(inside: Inside, path: string): Promise<Content> {
    const target = await targetOf(inside, path)
    if (target !== null) return { target }
    const { file, stats } = await inside.openFile(await inside.find(path))
    try {
      return { bytes: await file.readFile(), mode: stats.mode & 0o7777 }
    } finally {
      await file.close()
    }
  }

  /**
   * All of them or none, then the folders without a file. Answers how to undo that. What may be the person's is kept under
   * `owner`, by the paths of the files; `size` is how much that is.
   */
  async function all(inside: Inside, steps: readonly Step[], owner: Owner, { made = [], gone = [] }: Beside = {}) {
    for (const step of steps) await contentFor(step)
    const undo: (() => Promise<unknown>)[] = []
    let size = 0
    async function goBack() {
      // What somebody has changed in between stays theirs.
      for (const back of undo) await back().catch(() => {})
    }
    async function clear(folder: string) {
      const cleared = await removeEmptyFolders(inside, folder)
      undo.unshift(...cleared.map((path) => () => makeFolder(inside, path)))
    }
    try {
      // What is new goes first: it can lie where a folder was, or in a folder that has taken a file's place.
      for (const step of [...steps].sort((a, b) => Number(a.before !== null) - Number(b.before !== null))) {
        const { path, now, before, isMode, isFound } = step
        if (before && now === null) await clear(path)
        const old = now === null ? null : await contentAt(inside, path)
        if (old && 'bytes' in old && isFound) {
          await copies.keep(owner, path, old.bytes)
          size += old.bytes.length + 1
        }
        const to = await contentFor(step)
        // Other rights than that one stay as they are.
        if (to && 'bytes' in to && old && 'bytes' in old) to.mode = isMode ? withRuns(old.mode!, before!) : undefined
        const left = await replace(inside, path, now, to)
        undo.unshift(() => replace(inside, path, left, old))
      }
      for (const folder of made) await clear(withoutEnd(folder))
      for (const folder of gone.map(withoutEnd)) {
        if (await statsAt(inside, folder)) continue
        await makeFolder(inside, folder)
        undo.unshift(() => removeEmptyFolders(inside, folder))
      }
    } catch (error) {
      await goBack()
      throw error
    }
    return { goBack, size }
  }

  return { all }
}

const withoutEnd = (folder: string) => folder.replace(/\/$/, '')

/** Whoever can read it can run it, or nobody. */
const withRuns = (mode: number, { executable }: { executable?: true | undefined }) =>
  executable ? mode | ((mode & 0o444) >> 2) : mode & ~0o111
