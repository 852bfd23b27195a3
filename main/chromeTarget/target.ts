/** The file by which the browser's companion finds the one Engine that the person has chosen for it. */
import { randomUUID } from 'node:crypto'
import { closeSync, fstatSync, fsyncSync, lstatSync, renameSync, type Stats, unlinkSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { type ChromeTargetDescription, ChromeTargetOwner } from '#core/records/chromeTarget.ts'
import { AbsolutePath, count, Uuid } from '#core/records/fields.ts'
import { late, z } from '#core/schema.ts'
import {
  createPrivateFile,
  demand,
  isPrivateFile,
  isSameFile,
  isUnchanged,
  look,
  readPrivateFile,
  withPrivateTargetDirectory,
} from './privateFolder.ts'

export const CHROME_TARGET_MAX_BYTES = 16_384

export const ChromeTargetRecord = late(() =>
  z.strictObject({
    version: z.literal(1),
    /** Another one for each time that one was published. */
    target_id: Uuid,
    selection_revision: count(1, Number.MAX_SAFE_INTEGER),
    workspace: AbsolutePath,
    executable: AbsolutePath,
    expect_owner: ChromeTargetOwner,
  }),
)
export type ChromeTargetRecord = z.infer<typeof ChromeTargetRecord>

const targetIn = (folder: string) => join(folder, 'chrome-target.json')

function readChromeTarget(path: string): { record: ChromeTargetRecord; found: Stats } | null {
  const read = readPrivateFile(path, CHROME_TARGET_MAX_BYTES)
  return read && { record: ChromeTargetRecord.parse(JSON.parse(read.text)), found: read.found }
}

/**
 * Puts a target in the place of any before it; `revision` is the highest that this run has given. It throws rather than
 * write where others could, and then leaves what was there.
 */
export function publishTarget(
  named: string,
  { workspace, expect_owner }: ChromeTargetDescription,
  { executable, revision }: { executable: string; revision: number },
): ChromeTargetRecord {
  let published: ChromeTargetRecord | null = null
  function publish(check: () => void, folder: string) {
    const path = targetIn(folder)
    const before = readChromeTarget(path)
    const record = ChromeTargetRecord.parse({
      version: 1,
      target_id: randomUUID(),
      selection_revision: Math.max(revision, before?.record.selection_revision ?? 0) + 1,
      workspace,
      executable,
      expect_owner,
    } satisfies ChromeTargetRecord)
    const bytes = Buffer.from(`${JSON.stringify(record)}\n`)
    demand(bytes.length <= CHROME_TARGET_MAX_BYTES, 'Chrome target too large')

    const beside = join(folder, `.chrome-target-${randomUUID()}.tmp`)
    const handle = createPrivateFile(beside)
    const isWritten = (there: Stats | undefined) =>
      !!there && isPrivateFile(there) && isSameFile(there, fstatSync(handle)) && there.size === bytes.length
    try {
      writeSync(handle, bytes)
      fsyncSync(handle)
      check()
      const now = look(path)
      const isAsRead = before ? !!now && isUnchanged(now, before.found) : !now
      demand(isWritten(look(beside)) && isAsRead, 'Chrome target changed')
      renameSync(beside, path)
      published = record
      demand(isWritten(look(path)), 'Chrome target changed')
      return record
    } finally {
      if (look(beside)) unlinkSync(beside)
      closeSync(handle)
    }
  }
  try {
    return withPrivateTargetDirectory(named, publish)
  } catch (error) {
    if (published) rollbackPublished(named, published)
    throw error
  }
}

function rollbackPublished(named: string, record: ChromeTargetRecord) {
  try {
    removeOwnTarget(named, record)
  } catch {
    // Somebody else has taken the folder. What lies there now isn't ours to remove.
  }
}

/** What another program has published since stays. */
export function removeOwnTarget(named: string, { target_id, selection_revision }: ChromeTargetRecord): void {
  withPrivateTargetDirectory(named, (check, folder) => {
    const path = targetIn(folder)
    const there = readChromeTarget(path)
    if (there?.record.target_id !== target_id || there.record.selection_revision !== selection_revision) return
    check()
    demand(isUnchanged(lstatSync(path), there.found), 'Chrome target changed')
    unlinkSync(path)
  })
}
