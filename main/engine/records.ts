/**
 * The notes by which a later run finds an Engine that an earlier one left working. Each holds the Engine's token, so
 * it is readable by this person alone.
 */
import { createHash } from 'node:crypto'
import { linkSync, lstatSync } from 'node:fs'
import { join } from 'node:path'
import { z } from '#core/schema.ts'
import { readKeyFile, removeFile, writeBeside, writePrivateFile } from '#main/files/files.ts'
import type { Environment } from '#main/run/run.ts'
import { folderKey, sameFolder } from './folders.ts'
import { engineRuntimeDir } from './runtimeFolder.ts'

const engineRecord = z.object({
  endpoint: z.string(),
  token: z.string(),
  pid: z.int(),
  workspace: z.string(),
  /** Which runtime folder it works on. */
  store: z.string(),
  /** The real path of the program that was started. */
  executable: z.string().optional(),
  /** The port in its command line. It tells the process from another Engine that has got its number since. */
  port: z.int().optional(),
  /** The private key that proves us to the Engine as the owner of the folder's browser tools. */
  browserOwner: z
    .string()
    .regex(/^[A-Za-z0-9_-]{64}$/)
    .optional()
    .catch(undefined),
  /** By which the host knows it when it wants to use the person's screen. */
  computerKey: z.string().optional().catch(undefined),
  /** The host run that must stop it; 0 when none must. */
  owner: z.int().default(0),
})

export type EngineRecord = z.infer<typeof engineRecord>

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

/** Two Engines with the same runtime folder have the same store; null when there is no such folder. */
export function engineStoreId(folder: string, environment: Environment): string | null {
  const runtime = engineRuntimeDir(folder, environment)
  return runtime === null ? null : sha256(runtime)
}

export const engineRecordPath = (userData: string, store: string, folder: string) =>
  join(userData, 'engines', `engine-${sha256(`${store}\0${folderKey(folder)}`).slice(0, 32)}.json`)

export const storeRecordPath = (userData: string, store: string) =>
  join(userData, 'engines', `engine-store-${store.slice(0, 32)}.json`)

/** A record that others could read, or that isn't one, is removed. */
export function readEngineRecord(path: string): EngineRecord | null {
  const text = readKeyFile(path)
  if (text === null) return null
  try {
    return engineRecord.parse(JSON.parse(text))
  } catch {
    removeFile(path)
    return null
  }
}

/** Throws when it can't be written. */
export function writeEngineRecord(path: string, record: EngineRecord) {
  writePrivateFile(path, JSON.stringify(record))
}

/** Removes a record that still names our Engine; another run may have put its own there meanwhile. */
export function deleteOwnEngineRecord(path: string, token: string) {
  if (readEngineRecord(path)?.token === token) removeFile(path)
}

/**
 * A record for a whole store can stand in for a missing one of the folder. Only one run may take it, and linking a file
 * succeeds for one alone. Where files can't be linked, the record itself is answered.
 */
export function claimStoreRecord(userData: string, store: string, folder: string, path: string): EngineRecord | null {
  let record: EngineRecord | null = null
  let beside: string | undefined
  try {
    if (lstatSync(path, { throwIfNoEntry: false })) return null
    record = readEngineRecord(storeRecordPath(userData, store))
    if (record?.store !== store || !sameFolder(record.workspace, folder)) return null
    beside = writeBeside(path, JSON.stringify(record))
    linkSync(beside, path)
    return null
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? ''
    return beside && ['EXDEV', 'EPERM', 'ENOTSUP', 'ENOSYS'].includes(code) ? record : null
  } finally {
    if (beside) removeFile(beside)
  }
}
