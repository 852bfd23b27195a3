/**
 * What a person has changed in their crew, until Engine and account know it: a record of the page's database for each
 * specialist, for all folders. Who was removed is remembered for good: a list that is on its way may still have them.
 */
import { read } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import { readRecord, readRecordsWithPrefix } from '#renderer/foundation/kept/records.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { changeMark } from '#renderer/foundation/workspace/marks/marks.ts'

const family = 'crew-change:'

const textOrNull = z.string().nullish()

/** In whose account it is. */
const AccountSelf = z.object({ person: z.string(), id: z.string() })
export type AccountSelf = z.infer<typeof AccountSelf>

const Change = late(() =>
  z.object({
    id: z.string(),
    /** Another one with each change. */
    at: z.string(),
    /** What it is from now on in all folders; null: removed. */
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
      })
      .nullable(),
    /** What of it the Engine is told; missing: all. */
    changed: z.array(z.string()).optional(),
    /** The Engine doesn't know it yet. */
    engine: z.boolean(),
    /** Its other self, which doesn't know it yet. */
    agent: AccountSelf.nullable(),
  }),
)
export type CrewChange = z.infer<typeof Change>

/**
 * Null when it isn't on the disk. `mayFollow` is asked about a change that waits already. `changed` names what the person has
 * changed; missing: all of it.
 */
export async function noteChange(
  id: string,
  identity: VuzezIdentity | null,
  agent: AccountSelf | null,
  mayFollow: (waiting: CrewChange) => boolean = () => true,
  changed?: readonly string[],
): Promise<CrewChange | null> {
  const change = Change.parse({ id, at: crypto.randomUUID(), identity, engine: true, agent })
  const isNoted = await changeMark(family + id, (there) => {
    const waiting = read(Change, there)
    if (waiting && !mayFollow(waiting)) return undefined
    const untold = waiting?.engine ? waiting.changed : []
    return changed && untold ? { ...change, changed: [...new Set([...untold, ...changed])] } : change
  })
  return isNoted ? change : null
}

export const readChange = async (id: string): Promise<CrewChange | null> =>
  read(Change, await readRecord(family + id).catch(() => undefined))

export const readChanges = async (): Promise<CrewChange[]> =>
  (await readRecordsWithPrefix(family).catch(() => [])).flatMap(({ value }) => read(Change, value) ?? [])

/** Unless the person has changed something again. */
export const settleChange = (change: CrewChange, left: Partial<CrewChange> | null): Promise<boolean> =>
  changeMark(family + change.id, (there) =>
    read(Change, there)?.at === change.at ? left && { ...change, ...left } : undefined,
  )

// Who is whom in an account ------------------------------------------------------------------------------------------------

const selves = 'crew-agent:'

/** Null: it has none any more. */
export const noteSelf = (id: string, agent: AccountSelf | null): Promise<boolean> =>
  changeMark(selves + id, () => agent)

export const readSelf = async (id: string): Promise<AccountSelf | null> =>
  read(AccountSelf, await readRecord(selves + id).catch(() => undefined))

/** Specialists by the ids of their agents. */
export async function readSelves(person: string): Promise<Map<string, string>> {
  const all = await readRecordsWithPrefix(selves).catch(() => [])
  return new Map(
    all.flatMap(({ key, value }) => {
      const self = read(AccountSelf, value)
      return self?.person === person ? [[self.id, key.slice(selves.length)]] : []
    }),
  )
}
