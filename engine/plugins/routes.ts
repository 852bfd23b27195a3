import type { Route } from '#engine/http/route.ts'
import type { Run } from '#engine/run/run.ts'
import { createBring, usualRegistry } from './bring.ts'
import { catalogRoutes } from './catalogRoutes.ts'
import { createCatalogs } from './catalogs.ts'
import { createDownloads, type DownloadsNeeds } from './downloads.ts'
import { type FeatureRoutesNeeds, featureRoutes } from './featureRoutes.ts'
import { type IndexRoutesNeeds, indexRoutes } from './indexRoutes.ts'
import { createInstall } from './install.ts'
import { interfaceRoutes } from './interfaceRoutes.ts'
import { createOwnSettings } from './ownSettings.ts'
import { ownRoutes } from './ownRoutes.ts'
import type { Plugins } from './plugins.ts'

export interface PluginRoutesNeeds
  extends Omit<IndexRoutesNeeds, 'plugins'>,
    FeatureRoutesNeeds,
    Pick<DownloadsNeeds, 'fetch'> {
  plugins: Plugins
  run: Run
  environment: Record<string, string | undefined>
  /** Told of one that was removed: a later one of its name must find nothing of it. */
  gone(name: string): void
}

/** All that pages ask about plugins: those that are there, those that there could be, and what they draw. */
export function pluginRoutes({ plugins, run, environment, gone, ...needs }: PluginRoutesNeeds): Route[] {
  const { file, at } = plugins
  const { home } = run
  const downloads = createDownloads({ hosts: () => file.read().hosts, ...(needs.fetch && { fetch: needs.fetch }) })
  // As the person's other programs have it.
  const registry = environment.npm_config_registry ?? environment.NPM_CONFIG_REGISTRY ?? usualRegistry
  const catalogs = createCatalogs({ file, home, clock: plugins.clock })
  const install = createInstall({ plugins, catalogs, bring: createBring({ downloads, run, registry }), home })
  const kept = createOwnSettings({ folder: at('settings'), alone: file.alone })
  const { pool, roster } = needs.connectors
  // Other Engines look by themselves.
  const stopOthers = () =>
    roster.read().then(
      ({ servers }) => pool.keepOnly(servers),
      () => {},
    )
  return [
    ...ownRoutes({ plugins, install, settings: kept, gone, stopOthers }),
    ...catalogRoutes({ plugins, catalogs, install }),
    ...indexRoutes({ plugins, ...needs }),
    ...interfaceRoutes(plugins),
    ...featureRoutes(needs),
  ]
}
