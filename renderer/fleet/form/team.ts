/** The team of the last mission in a folder, for the next: who they are, but not what they were to do. */
import { parseJson, read } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { type MissionMember, newMember } from './draft.ts'

export const mostMembers = 64

const longestName = 256
const longestChoice = 4096

const Choice = late(() =>
  z
    .string()
    .max(longestChoice)
    .transform((choice) => (choice === '' || /^(?:model|profile|saved):./s.test(choice) ? choice : 'unavailable')),
)

const SavedTeam = late(() =>
  z
    .array(z.object({ name: z.string().trim().min(1).max(longestName), choice: Choice }))
    .min(1)
    .max(mostMembers),
)

export const teamKey = (workspace: string, person: string | null): PrefKey =>
  `fleet.team.${JSON.stringify([workspace, person])}`

/** Null where they make none yet. */
export function teamText(members: readonly MissionMember[]): string | null {
  const team = SavedTeam.safeParse(members.map(({ name, choice }) => ({ name, choice }))).data
  return team ? JSON.stringify(team) : null
}

/** With whom a mission begins. */
export const firstMembers = (text: string | null): MissionMember[] =>
  (read(SavedTeam, parseJson(text)) ?? [{}]).map(newMember)

/** Null forgets it. Answers whether it is kept as it was given. */
export function saveTeam(key: PrefKey, text: string | null): boolean {
  writePref(key, text)
  return readPref(key) === text
}
