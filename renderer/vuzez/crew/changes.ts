/**
 * What a person has changed in their crew, until Engine and account know it: a record of the page's database for each
 * specialist, for all folders. Who was removed is remembered for good: a list that is on its way may still have them.
 */
import { read } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Off } from '#core/signal.ts'
import { onRecordsChanged, readRecord, readRecordsWithPrefix } from '#renderer/foundation/kept/records.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { changeMark } from '#renderer/foundation/workspace/marks/marks.ts'

const family = 'crew-change:'

const textOrNull = z.string().nullish()

/** In whose account it is. */
const AccountSelf = z.object({
  person: z.string(),
  id: z.string(),
  /** The words that both had last. */
  agreed: z.record(z.string(), z.string()).optional(),
})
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
    /** The instructions that it was made from. Whatever else the Engine has by then, somebody has written meanwhile. */
    madeFrom: z.array(z.string()).optional(),
    /** The Engine doesn't know it yet. */
    engine: z.boolean(),
    /** Its other self, which doesn't know it yet. */
    agent: AccountSelf.nullable(),
  }),
)
export type CrewChange = z.infer<typeof Change>

interface How {
  /** Is asked about a change that waits already. */
  mayFollow?(waiting: CrewChange): boolean
  /** What the person has changed, and the instructions as they were. Missing: all of it is new. */
  only?: { changed: readonly string[]; madeFrom: string }
}

/** With the change that has waited until now, of which this one has all. Null when it isn't on the disk. */
export async function noteChange(
  id: string,
  identity: VuzezIdentity | null,
  agent: AccountSelf | null,
  { mayFollow = () => true, only }: How = {},
): Promise<{ change: CrewChange; waited: CrewChange | null } | null> {
  let change = Change.parse({ id, at: crypto.randomUUID(), identity, engine: true, agent })
  let waited: CrewChange | null = null
  const isNoted = await changeMark(family + id, (there) => {
    waited = read(Change, there)
    if (waited && !mayFollow(waited)) return undefined
    const { changed, madeFrom = [] } = waited?.engine ? waited : { changed: [] }
    if (!only || !changed) return change
    const both = (one: readonly string[], other: readonly string[]) => [...new Set([...one, ...other])]
    change = { ...change, changed: both(changed, only.changed), madeFrom: both(madeFrom, [only.madeFrom]) }
    return change
  })
  return isNoted ? { change, waited } : null
}

export const readChange = async (id: string): Promise<CrewChange | null> =>
  read(Change, await readRecord(family + id).catch(() => undefined))

export const readChanges = async (): Promise<CrewChange[]> =>
  (await readRecordsWithPrefix(family).catch(() => [])).flatMap(({ value }) => read(Change, value) ?? [])

/** Unless the person has changed something again. */
export const settleChange = ({ id, at }: CrewChange, left: CrewChange | null): Promise<boolean> =>
  changeMark(family + id, (there) => (read(Change, there)?.at === at ? left : undefined))

/** Hears of changes in other windows. */
export const onChangesElsewhere = (heard: () => void): Off =>
  onRecordsChanged((keys) => keys.some((key) => key.startsWith(family)) && heard())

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
