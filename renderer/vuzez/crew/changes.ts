/**
 * What a person has changed in their crew, until Engine and account know it: a record of the page's database for each
 * specialist, for all folders. Who was removed is remembered for good, because the crews of other folders still have them.
 */
import { read } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import { readRecord, readRecordsWithPrefix } from '#renderer/foundation/kept/records.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { changeMark } from '#renderer/foundation/workspace/marks/marks.ts'

const family = 'crew-change:'

const textOrNull = z.string().nullish()

const Change = late(() =>
  z.object({
    id: z.string(),
    /** Another one with each change. */
    at: z.string(),
    /** What it is from now on, but for its homes, which differ by folder; null: removed. */
    identity: z
      .object({
        id: z.string(),
        name: z.string(),
        purpose: z.string(),
        color: z.string(),
        instructions: z.string().optional(),
        model: textOrNull,
        providerId: textOrNull,
        externalAgentId: textOrNull,
        permissionPosture: textOrNull,
        childPosture: textOrNull,
        accountAgentId: textOrNull,
      })
      .nullable(),
    /** The Engine doesn't know it yet. */
    engine: z.boolean(),
    /** Its other self in somebody's account, which doesn't know it yet. */
    agent: z.object({ person: z.string(), id: z.string() }).nullable(),
  }),
)
export type CrewChange = z.infer<typeof Change>

/** Answers whether it is on the disk. */
export const noteChange = (id: string, identity: VuzezIdentity | null, agent: CrewChange['agent']): Promise<boolean> =>
  changeMark(family + id, () => {
    const change = { id, at: crypto.randomUUID(), identity, engine: true, agent }
    return Change.parse(change)
  })

export const readChange = async (id: string): Promise<CrewChange | null> =>
  read(Change, await readRecord(family + id).catch(() => undefined))

export const readChanges = async (): Promise<CrewChange[]> =>
  (await readRecordsWithPrefix(family).catch(() => [])).flatMap(({ value }) => read(Change, value) ?? [])

/** Unless the person has changed something again. */
export const settleChange = (change: CrewChange, left: Partial<CrewChange> | null): Promise<boolean> =>
  changeMark(family + change.id, (there) =>
    read(Change, there)?.at === change.at ? left && { ...change, ...left } : undefined,
  )
