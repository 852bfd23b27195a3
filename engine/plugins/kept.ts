/**
 * What the Engines of all folders know of plugins: where each came from, whether it is on, what of it the person has looked
 * at; the catalogs, and from where may be downloaded. One file, read whenever it counts.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { z } from '#core/schema.ts'
import { createLock } from '#engine/store/lock.ts'
import { writeWhole } from '#engine/store/whole.ts'

/** Where a plugin came from. Others can have the same name. */
const Place = z.object({
  source: z.string(),
  /** It follows what the catalog says of it. */
  catalog: z.object({ name: z.string(), candidate: z.string() }).nullable(),
})

const KeptPlugin = z.object({
  /** The folder below `files` that holds it; null for one that lies in a project. */
  files: z.string().nullable(),
  from: Place,
  enabled: z.boolean(),
  /** What the person has said yes to. */
  reviewed: z.object({ hash: z.string(), abilities: z.string() }).nullable(),
  /** The file of what the person has written in it, if it isn't named after its id. */
  settings: z.string().optional(),
})
export type KeptPlugin = z.infer<typeof KeptPlugin>

export const digest = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32)

export const settingsFileOf = ({ id, kept }: { id: string; kept: KeptPlugin }) => kept.settings ?? `${digest(id)}.json`

const Kept = z.object({
  /** By their ids. */
  plugins: z.record(z.string(), KeptPlugin),
  /** What the person has written in those that they have removed: whoever installs one again finds it again. */
  removed: z.array(z.object({ id: z.string(), from: Place, settings: z.string() })).default([]),
  /** The file of each, by its name. */
  catalogs: z.record(z.string(), z.string()),
  /** The person lets plugins come from these. */
  hosts: z.array(z.string()),
})
export type Kept = z.infer<typeof Kept>

export type KeptFile = ReturnType<typeof createKeptFile>

export function createKeptFile({ folder, clock }: { folder: string; clock: Clock }) {
  const path = join(folder, 'plugins.json')
  const alone = createLock(join(folder, 'lock'), clock)

  /** Throws when the file is damaged: taken for empty, it would be written over. */
  function read(): Kept {
    try {
      return Kept.parse(JSON.parse(readFileSync(path, 'utf8')))
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      return { plugins: {}, removed: [], catalogs: {}, hosts: [] }
    }
  }

  return {
    read,
    alone,
    /** `work` changes what it is given. What it throws leaves all as it was. */
    change: <Result>(work: (kept: Kept) => Result | Promise<Result>): Promise<Result> =>
      alone(async () => {
        const kept = read()
        const result = await work(kept)
        writeWhole(path, JSON.stringify(kept))
        await sweep(folder, kept)
        return result
      }),
  }
}

const dayMs = 86_400_000

/** Removes what no plugin uses any more, and what an Engine that was killed has left. */
async function sweep(folder: string, { plugins }: Kept) {
  const all = Object.values(plugins)
  const used = new Set(all.flatMap(({ files, reviewed }) => [files, reviewed?.hash]))
  const old = Date.now() - dayMs
  for (const place of ['files', 'reviewed', 'making']) {
    for (const name of await readdir(join(folder, place)).catch(() => [])) {
      const path = join(folder, place, name)
      const isLeft = place === 'making' ? ((await stat(path).catch(() => null))?.mtimeMs ?? old) < old : !used.has(name)
      // On some systems one that still runs from there keeps it.
      if (isLeft) await rm(path, { recursive: true, force: true }).catch(() => {})
    }
  }
}
