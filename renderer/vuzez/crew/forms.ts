/** Specialists as somebody writes about them: what isn't saved yet, in the page's database. */
import { late, z } from '#core/schema.ts'
import { writeRecord } from '#renderer/foundation/kept/records.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { createOwnEdits } from '#renderer/foundation/state/ownEdits.ts'
import { wordsOf } from './registry.ts'

/** As the form of a new one begins. */
export const newcomer = { name: '', purpose: '', color: 'scout' } as const satisfies Omit<VuzezIdentity, 'id'>

/** Goes on with who it is about; `new` for one that isn't there yet. */
export const crewForms = 'crew-form:'

const Fields = late(() => z.record(z.string(), z.string().nullable()))
export type FormFields = z.infer<typeof Fields>

const Form = late(() =>
  z.object({
    /** Trying again makes no second one. */
    id: z.string(),
    now: Fields,
    /** All that stood there before: it may be removed meanwhile. */
    was: Fields,
  }),
)

export const crewFormEdits = createOwnEdits(Form)

/** What was saved on this computer and can't be kept is being written again. `before` is null for a new one. */
export function leaveForm(identity: VuzezIdentity, before: Omit<VuzezIdentity, 'id'> | null): Promise<boolean> {
  const { id } = identity
  const fields = (one: Omit<VuzezIdentity, 'id'>): FormFields =>
    Object.fromEntries(Object.entries(wordsOf(one)).map(([field, value]) => [field, value ?? null]))
  const form: z.infer<typeof Form> = { id, now: fields(identity), was: fields(before ?? newcomer) }
  return writeRecord(`${crewForms}${before ? id : 'new'}:${id}`, form)
}
