/** What plugins keep. Each has a file, and whoever writes names the revision that they have read. */
import { createHash } from 'node:crypto'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '#core/records/open.ts'
import type { Alone } from '#engine/store/lock.ts'
import { writeWhole } from '#engine/store/whole.ts'
import type { Plugin } from './plugins.ts'

type Value = Record<string, unknown>
type Owner = Pick<Plugin, 'id'>

export const largestSettings = 256 * 1024

export function createOwnSettings({ folder, alone }: { folder: string; alone: Alone }) {
  const pathOf = ({ id }: Owner) => join(folder, `${createHash('sha256').update(id).digest('hex').slice(0, 32)}.json`)

  function read(owner: Owner): { value: Value; revision: string } {
    let text = '{}'
    try {
      text = readFileSync(pathOf(owner), 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
    const value: unknown = JSON.parse(text)
    return { value: isRecord(value) ? value : {}, revision: revisionOf(text) }
  }

  return {
    read,
    write: (owner: Owner, text: string, expected: string | null) =>
      alone(async () => {
        const { revision } = read(owner)
        if (expected !== null && expected !== revision) return { written: false, conflict: true, revision }
        writeWhole(pathOf(owner), text)
        return { written: true, conflict: false, revision: revisionOf(text) }
      }),
    forget: (owner: Owner) => rmSync(pathOf(owner), { force: true }),
  }
}

const revisionOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32)
