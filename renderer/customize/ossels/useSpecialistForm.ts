import { read } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { finishAll, useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { PERMISSION_POSTURES } from '#renderer/vuzez/crew/postures.ts'
import { VUZEZ_IDENTITY_COLORS } from '#renderer/vuzez/crew/registry.ts'

const textOrNull = z.string().nullable()

/** What is picked, beside what is written. */
const Picks = z
  .object({
    color: z.enum(VUZEZ_IDENTITY_COLORS),
    model: textOrNull,
    providerId: textOrNull,
    externalAgentId: textOrNull,
    permissionPosture: z.enum(PERMISSION_POSTURES).nullable(),
    childPosture: z.enum(PERMISSION_POSTURES).nullable(),
  })
  .partial()
type Picks = z.infer<typeof Picks>

function picksIn(text: string): Picks {
  try {
    return read(Picks, JSON.parse(text)) ?? {}
  } catch {
    return {}
  }
}

/** What the person could have changed. */
const wordsOf = (one: VuzezIdentity) =>
  JSON.stringify([
    ...[one.name, one.purpose, one.color, one.instructions ?? ''],
    ...[one.model, one.providerId, one.externalAgentId, one.permissionPosture, one.childPosture].map(
      (word) => word || null,
    ),
  ])

/** Everything in it outlives the page, until it is saved or given up. New ones are one form, whatever their ids. */
export function useSpecialistForm(identity: VuzezIdentity, isNew: boolean) {
  const place = `specialist ${isNew ? 'new' : identity.id}`
  const name = useKeptText(`${place} name`, identity.name)
  const purpose = useKeptText(`${place} purpose`, identity.purpose)
  const instructions = useKeptText(`${place} instructions`, identity.instructions ?? '')
  const picks = useKeptText(`${place} picks`)
  const form: VuzezIdentity = {
    ...identity,
    ...picksIn(picks.text),
    name: name.text,
    purpose: purpose.text,
    instructions: instructions.text || identity.instructions ? instructions.text : undefined,
  }
  return {
    form,
    isChanged: wordsOf(form) !== wordsOf(identity),
    write: { name: name.write, purpose: purpose.write, instructions: instructions.write },
    pick: (next: Picks) => picks.write(JSON.stringify({ ...picksIn(picks.text), ...next })),
    finish: () => finishAll([name, purpose, instructions, picks]),
  }
}
