/** Takes files back to what they were before an agent has changed them, as long as they still are what it has left. */
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { FileConflict } from '#engine/workspace/files.ts'
import { type Inside, PathRefused } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { Copies } from './copies.ts'
import type { CallRecord, ChangedFile } from './records.ts'

/** One file's way back. */
export interface Step {
  path: string
  /** SHA-256 of what lies there now; null for nothing. */
  now: string | null
  /** Where what it was before is kept; null where there was nothing. */
  before: { owner: Pick<CallRecord, 'thread' | 'call'>; name: number; executable: boolean } | null
  /** What was changed there was found by comparing, so some of it may be the person's. */
  isFound?: boolean
}

export const wayBack = (owner: CallRecord, file: ChangedFile): Step['before'] | undefined => {
  if (file.change === 'added') return null
  // It had to make room for newer ones, or was never kept.
  if (file.kept === null || !owner.size) return undefined
  return { owner, name: file.kept, executable: file.executable === true }
}

/** Where a link has taken a file's place, the one that it leads to is another, and stays as it is. */
async function refuseLink({ root }: Inside, path: string) {
  const stats = await lstat(join(root, path)).catch(() => null)
  if (stats?.isSymbolicLink()) throw new FileConflict('changed', `${path} is a link by now.`)
}

/** What a file is now; null when there is none, undefined when nobody may look. */
export async function revisionNow(files: Workspaces['files'], inside: Inside, path: string) {
  try {
    await refuseLink(inside, path)
    return (await files.revisionOf(inside, await inside.find(path, true)))?.revision ?? null
  } catch (error) {
    if (error instanceof PathRefused || error instanceof FileConflict) return undefined
    throw error
  }
}

export class CopyGone extends Error {}

export function createRestore({ files, copies }: { files: Workspaces['files']; copies: Copies }) {
  async function contentFor({ before, path }: Step): Promise<Buffer | null> {
    if (!before) return null
    const content = await copies.read(before.owner, before.name)
    if (!content) throw new CopyGone(`What ${path} was before is not kept any more.`)
    return content
  }

  /** Puts a content in the place of another. */
  async function replace(inside: Inside, path: string, from: string | null, to: Buffer | null, mode?: number) {
    await refuseLink(inside, path)
    if (to) return (await files.write(inside, path, to, from, mode)).revision
    if (from !== null) await files.remove(inside, path, from)
    return null
  }

  const one = async (inside: Inside, step: Step) => {
    const mode = step.now === null && step.before?.executable ? 0o755 : undefined
    return replace(inside, step.path, step.now, await contentFor(step), mode)
  }

  /**
   * All of them or none. Answers how to undo that. What may be the person's is kept under `owner`, by the paths of the files;
   * `size` is how much that is.
   */
  async function all(inside: Inside, steps: readonly Step[], owner: Pick<CallRecord, 'thread' | 'call'>) {
    for (const step of steps) await contentFor(step)
    const undo: (() => Promise<unknown>)[] = []
    let size = 0
    async function goBack() {
      // What somebody has changed in between stays theirs.
      for (const back of undo) await back().catch(() => {})
    }
    try {
      for (const step of steps) {
        const old = step.now === null ? null : await wholeOf(inside, step.path)
        if (old && step.isFound) {
          await copies.keep(owner, step.path, old)
          size += old.length + 1
        }
        const left = await one(inside, step)
        undo.unshift(() => replace(inside, step.path, left, old))
      }
    } catch (error) {
      await goBack()
      throw error
    }
    return { goBack, size }
  }

  async function wholeOf(inside: Inside, path: string): Promise<Buffer> {
    const { file } = await inside.openFile(await inside.find(path))
    try {
      return await file.readFile()
    } finally {
      await file.close()
    }
  }

  return { one, all }
}
