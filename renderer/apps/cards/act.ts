/** The steps from a message to a plugin in use. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { setCatalogEntryEnabled } from '#renderer/apps/features/requests.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { trustAndEnablePlugin } from '#renderer/apps/plugins/flows.ts'
import { installMarketplaceCandidate } from '#renderer/apps/plugins/requests.ts'
import { browsePlugins, selectPlugin } from '#renderer/foundation/state/shared/customize.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { type PaneSwitcher, selectPluginPanel } from '#renderer/shell/stores/workPane.ts'
import { hasPanel, type ResolvedPlugin } from './resolve.ts'

/**
 * Both arguments are passed on even when left out, so a plain call selects null and doesn't name a
 * plugin.
 */
export function openPlugins(plugin: string | null = null, intent: string | null = null) {
  selectPlugin(plugin, intent)
  openCustomize('plugins')
}

/** Its panel, or its page where it has none. */
export function openPlugin(openPane: PaneSwitcher, plugin: PluginRecord): void {
  // The panel is selected by the plugin's id, the page by its name; the two aren't
  // interchangeable.
  if (hasPanel(plugin)) selectPluginPanel(openPane, plugin.id)
  else openPlugins(plugin.name)
}

/**
 * The answer of steps that merely show something and so have no failure to report.
 */
const done = { ok: true, problem: null }

/**
 * Takes the step that the card offers for the plugin's state. Steps that ask the host return its
 * answer with a problem to show; the others open a place and are done at once.
 */
export async function actOnPluginCard(
  api: HostApi,
  resolved: ResolvedPlugin,
  openPane: PaneSwitcher,
): Promise<{ ok: boolean; problem: string | null }> {
  switch (resolved.kind) {
    case 'active':
      openPlugin(openPane, resolved.plugin)
      return done
    case 'installed-disabled':
      return trustAndEnablePlugin(api, resolved.plugin.name)
    case 'installed-review':
      // Nothing is trusted from the card here: the person is taken to the plugin's page with the
      // intent to review it.
      openPlugins(resolved.plugin.name, 'review')
      return done
    case 'catalog-disabled':
      return setCatalogEntryEnabled(api, resolved.entry, true, resolved.source)
    case 'marketplace': {
      const result = await installMarketplaceCandidate(api, resolved.market.name, resolved.candidate.name)
      // Announced only after a successful install; a failed one has changed no list that others
      // would need to read again.
      if (result.ok) notifyPluginsChanged()
      return result
    }
    case 'unknown':
      openPlugins()
      browsePlugins()
      return done
    // Left for here are `catalog-enabled` and `installed-unsupported`. The button of the second is
    // off, so in practice this opens the page for the first.
    default:
      openPlugins()
      return done
  }
}
