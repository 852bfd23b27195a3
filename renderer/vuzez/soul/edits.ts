/** What is being written into the soul, beside what it was made of. */
import { late, z } from '#core/schema.ts'
import { createOwnEdits, useOwnEdit } from '#renderer/foundation/state/ownEdits.ts'

const edits = createOwnEdits(
  late(() =>
    z.object({
      text: z.string(),
      base: z.object({
        text: z.string(),
        path: z.string(),
        revision: z.string(),
        agent: z.object({ id: z.string(), person: z.string(), revision: z.number().nullable() }).optional(),
      }),
    }),
  ),
)

/** `person` is null for the soul that lies on this computer. */
export const useSoulEdit = (person: string | null) => useOwnEdit(edits, `soul:${JSON.stringify([person])}:`)
