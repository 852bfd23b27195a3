/** Plugins that a person keeps in the account, to install them on each computer. */
import { late, z } from '#core/schema.ts'

const entryId = z
  .string()
  .max(64)
  .regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/)
const revision = z.string().regex(/^[0-9a-f]{40}$/)

export const AccountCatalogEntry = late(() =>
  z.object({
    id: entryId,
    displayName: z.string().trim().min(1),
    version: z.string(),
    description: z.string(),
  }),
)
export type AccountCatalogEntry = z.infer<typeof AccountCatalogEntry>

export const SavedPlugin = late(() =>
  z.object({
    marketplaceEntryId: entryId,
    /** Of the catalog, when it was saved. */
    pinnedRevision: revision,
    status: z.enum(['current', 'revision_superseded', 'unlisted']),
  }),
)
export type SavedPlugin = z.infer<typeof SavedPlugin>

const Answer = late(() =>
  z.object({
    /** So many plugins the account holds. */
    limit: z.int().min(1).max(1000),
    index: z.object({ marketplace: z.literal('ridavuz'), revision, entries: z.array(AccountCatalogEntry).max(2000) }),
    plugins: z.array(SavedPlugin).max(1000),
  }),
)
export type SavedPluginsAnswer = z.infer<typeof Answer>

/** What contradicts itself is refused as a whole: a person would save or remove something else than they see. */
export const SavedPluginsAnswer = late(() => Answer.refine(isConsistent))

function isConsistent({ limit, index, plugins }: SavedPluginsAnswer): boolean {
  const listed = new Set(index.entries.map(({ id }) => id))
  const saved = new Set(plugins.map((plugin) => plugin.marketplaceEntryId))
  if (listed.size !== index.entries.length || saved.size !== plugins.length || plugins.length > limit) return false
  return plugins.every((plugin) => plugin.status === savedPluginStatus(plugin, index.revision, listed))
}

export function savedPluginStatus(
  { marketplaceEntryId, pinnedRevision }: Pick<SavedPlugin, 'marketplaceEntryId' | 'pinnedRevision'>,
  now: string,
  listed: ReadonlySet<string>,
): SavedPlugin['status'] {
  if (!listed.has(marketplaceEntryId)) return 'unlisted'
  return pinnedRevision === now ? 'current' : 'revision_superseded'
}
