/** Which plugin a message means, and how far the person has got with it. */
import type { Marketplace, PluginCandidate, PluginCatalogEntry, PluginRecord } from '#core/engine/plugins.ts'
import { catalogUnavailableReason, type PluginCatalog } from '#renderer/apps/features/entries.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { candidateInWords, pluginDisplayName, pluginLine, pluginReviewState } from '#renderer/apps/records/plugins.ts'
import { pluginDeclaredSeats } from '#renderer/apps/seats/eligible.ts'

/**
 * `kind` says how far the plugin has got and which record comes with it, so a step can reach
 * `plugin`, `entry` or `candidate` only after checking the kind.
 */
export type ResolvedPlugin = { title: string; summary: string } & (
  | { kind: 'active' | 'installed-disabled' | 'installed-review' | 'installed-unsupported'; plugin: PluginRecord }
  | { kind: 'catalog-enabled'; entry: PluginCatalogEntry }
  | { kind: 'catalog-disabled'; entry: PluginCatalogEntry; source: PluginCatalog['source']; unavailable: string | null }
  | { kind: 'marketplace'; market: Marketplace; candidate: PluginCandidate }
  | { kind: 'unknown' }
)

/**
 * Null stands for a list that isn't there. The lookups pass over it as if it were empty, so a
 * plugin can resolve to `unknown` merely because its list is missing.
 */
export interface KnownPlugins {
  plugins: readonly PluginRecord[] | null
  catalog: PluginCatalog | null
  marketplaces: readonly Marketplace[] | null
}

/**
 * Both sides of every comparison go through this, so case and outer spaces never matter.
 */
const plain = (text: string) => text.trim().toLowerCase()

/** "ada/plugin/log-viewer" as words: "Log viewer". */
export const humanizePluginId = (id: string): string =>
  humanizeIdentifier(id.split(/[/:]/).filter(Boolean).at(-1) ?? id)

/** One beside the conversation. */
export const hasPanel = (plugin: Pick<PluginRecord, 'ui'>): boolean =>
  pluginDeclaredSeats(plugin).includes('workpane.panel')

/** By its id, its name, or the end of its id. */
export function findPlugin<Plugin extends Pick<PluginRecord, 'id' | 'name'>>(
  plugins: readonly Plugin[] | null,
  written: string,
): Plugin | undefined {
  const id = plain(written)
  // For `user/0a0a0a0a0a0a/notes`, the whole id, `Notes` and `0a0a0a0a0a0a/notes` all match. The
  // slash before the ending keeps `otes` from matching.
  const isMeant = (plugin: Plugin) =>
    [plugin.id, plugin.name].some((name) => plain(name) === id) || plain(plugin.id).endsWith(`/${id}`)
  // Blank text names nothing, and without this check it could match an empty name. Where several
  // plugins match, the first in the list wins.
  return id ? plugins?.find(isMeant) : undefined
}

/**
 * The nearest source answers first: installed plugins, then the catalog, then the marketplaces. An
 * installed plugin therefore hides a candidate of the same name, which is how a card moves from
 * install to review once the plugin is there.
 */
export function resolvePluginCard(written: string, known: KnownPlugins): ResolvedPlugin {
  const plugin = findPlugin(known.plugins, written)
  return (
    (plugin && installed(plugin)) ??
    inCatalog(plain(written), known.catalog) ??
    inMarketplaces(plain(written), known.marketplaces) ?? {
      kind: 'unknown',
      title: humanizePluginId(written),
      summary: '',
    }
  )
}

/**
 * The review state is looked at before the switches: a plugin that is enabled and active still
 * shows as needing review while any state is left. Being on takes both `enabled` and `active`.
 */
function installed(plugin: PluginRecord): ResolvedPlugin {
  const state = pluginReviewState(plugin)
  const isOn = plugin.enabled && plugin.active
  const kind =
    state === 'not_supported'
      ? 'installed-unsupported'
      : state !== null
        ? 'installed-review'
        : isOn
          ? 'active'
          : 'installed-disabled'
  return { kind, plugin, title: pluginDisplayName(plugin), summary: pluginLine(plugin) ?? '' }
}

function inCatalog(id: string, catalog: PluginCatalog | null): ResolvedPlugin | null {
  // The groups are joined in the order in which they are searched, so an id found in `builtin`
  // wins over the same id further on.
  const entries = catalog ? [...catalog.builtin, ...catalog.experimental, ...catalog.more] : []
  const entry = entries.find((entry) => plain(entry.id) === id)
  if (!entry) return null
  const words = { title: entry.title.trim() || humanizePluginId(entry.id), summary: entry.description?.trim() ?? '' }
  if (entry.enabled) return { kind: 'catalog-enabled', entry, ...words }
  // Null means that it can be enabled. An unavailable entry without a reason gets an empty string,
  // or it would look available to `offerFor`.
  const unavailable = entry.available ? null : (catalogUnavailableReason(entry) ?? '')
  // An entry was found, so the catalog can't be null here.
  return { kind: 'catalog-disabled', entry, source: catalog!.source, unavailable, ...words }
}

function inMarketplaces(id: string, marketplaces: readonly Marketplace[] | null): ResolvedPlugin | null {
  for (const market of marketplaces ?? []) {
    const from = plain(market.name)
    // In the marketplace `tools`, the candidate `lint` answers to `lint`, `tools/lint` and
    // `tools/plugin/lint`. The bare name goes to the first marketplace that has it; the longer
    // forms say which one is meant.
    const candidate = market.candidates.find(({ name }) =>
      [plain(name), `${from}/${plain(name)}`, `${from}/plugin/${plain(name)}`].includes(id),
    )
    if (!candidate) continue
    const { display_name, description } = candidateInWords(candidate, market.name)
    const title = display_name?.trim() || humanizePluginId(candidate.name)
    return { kind: 'marketplace', market, candidate, title, summary: description?.trim() ?? '' }
  }
  return null
}
