/**
 * What is known of each skill beside its files. Each is a small file of its own, read whenever it counts, so that all
 * Engines see the same and two that write at once can't undo each other.
 */
import { createHash } from 'node:crypto'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { z } from '#core/schema.ts'
import { writeWhole } from '#engine/store/whole.ts'

const KeptSkill = z.object({
  enabled: z.boolean().default(true),
  /** The digest of what the person has read and trusts. */
  trusted: z.string().nullable().default(null),
  /** Where it was fetched from, and what came then. */
  fetched: z.object({ source: z.string(), digest: z.string() }).nullable().default(null),
})
export type KeptSkill = z.infer<typeof KeptSkill>

const nothing: KeptSkill = { enabled: true, trusted: null, fetched: null }

export type KeptSkills = ReturnType<typeof createKeptSkills>

/** `key` is the skill's folder, or what else tells it from all others. */
export function createKeptSkills(place: string) {
  const fileOf = (key: string) => join(place, `${createHash('sha256').update(key).digest('hex')}.json`)

  function read(key: string): KeptSkill {
    try {
      return KeptSkill.parse(JSON.parse(readFileSync(fileOf(key), 'utf8')))
    } catch {
      // Nobody has said anything about it, or that is damaged: then it has to be trusted anew.
      return nothing
    }
  }

  return {
    read,
    change: (key: string, change: Partial<KeptSkill>) =>
      writeWhole(fileOf(key), JSON.stringify({ ...read(key), ...change })),
    forget: (key: string) => rmSync(fileOf(key), { force: true }),
  }
}
