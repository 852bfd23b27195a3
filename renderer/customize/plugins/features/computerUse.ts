/**
 * Agents at the person's own screen. They come with a plugin that only the settings switch, so it stands among the program's
 * own features, and nowhere else.
 */
import { PluginCatalogEntry, type PluginRecord } from '#core/engine/plugins.ts'
import type { PluginCatalog } from '#renderer/apps/features/entries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

const id = 'computer-use'

export const isComputerUse = ({ name }: Pick<PluginRecord, 'name'>): boolean => name === id

const none: PluginCatalog = { builtin: [], experimental: [], more: [], source: 'fallback' }

export function withComputerUse(catalog: PluginCatalog | null): PluginCatalog {
  const known = catalog ?? none
  if (known.builtin.some((entry) => entry.id.toLowerCase().includes('computer'))) return known
  const own = PluginCatalogEntry.parse({
    id,
    title: translate('settings.section.computer_use'),
    description: translate('plugins.computer_use.line'),
  })
  return { ...known, builtin: [...known.builtin, own] }
}
