/** What publishers say of their servers of tools in the public registry. */
import { late, z } from '#core/schema.ts'

/**
 * The first shape that fits wins and unnamed keys are dropped, so a value with both a valid https
 * address and a command comes out as the address alone.
 */
export const RegistryConfig = late(() =>
  z.union([
    z.object({ url: z.url({ protocol: /^https$/ }), type: z.enum(['http', 'sse']) }),
    z.object({ command: z.enum(['npx', 'uvx']), args: z.array(z.string()).max(2) }),
  ]),
)
export type RegistryConfig = z.infer<typeof RegistryConfig>

export const RegistryEntry = late(() =>
  z.object({
    name: z.string(),
    version: z.string(),
    title: z.string(),
    description: z.string(),
    transports: z.array(z.string()),
    configs: z.array(RegistryConfig),
  }),
)
export type RegistryEntry = z.infer<typeof RegistryEntry>

/**
 * One entry with an unfit config fails the whole page, as does a twenty-first entry.
 */
export const RegistryPage = late(() =>
  z.object({ entries: z.array(RegistryEntry).max(20), nextCursor: z.string().nullable() }),
)
export type RegistryPage = z.infer<typeof RegistryPage>
