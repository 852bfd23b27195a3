/** Who thinks for conversations that name nobody. All Engines read it whenever it counts. */
import { readFileSync } from 'node:fs'
import { z } from '#core/schema.ts'
import type { FileSettings } from '#engine/settings/file.ts'
import { writeWhole } from '#engine/store/whole.ts'

export interface Chosen {
  provider: string
  /** Null: whichever the provider is known for. */
  model: string | null
}

const Named = z.object({ provider: z.string().nullable(), model: z.string().nullable() })
const Kept = z.object({
  provider: z.string(),
  model: z.string().nullable(),
  /** What the settings file said then. */
  instead: Named,
})

const namedIn = ({ provider, model }: FileSettings) => ({ provider, model })

/** The last word of the person counts, whether they have chosen on a page or written into their settings file. */
export function createChoice(path: string, file: () => FileSettings) {
  return {
    current(): Chosen | null {
      const { provider, model } = namedIn(file())
      try {
        const kept = Kept.parse(JSON.parse(readFileSync(path, 'utf8')))
        if (kept.instead.provider === provider && kept.instead.model === model) {
          return { provider: kept.provider, model: kept.model }
        }
      } catch {
        // Nothing was chosen.
      }
      return provider === null ? null : { provider, model }
    },
    /** Throws when it can't be kept. */
    choose(chosen: Chosen) {
      writeWhole(path, JSON.stringify({ ...chosen, instead: namedIn(file()) } satisfies z.infer<typeof Kept>))
    },
  }
}
