/** What an account adds to the tools of the agent: saved plugins, connectors, and what the public registry has. */
import { appsFor } from './apps.ts'
import { createCloudConnectors } from './cloudConnectors.ts'
import { createConnections, type ConnectionsNeeds } from './connections.ts'
import { connectorRoutes } from './connectorRoutes.ts'
import { registryRoute } from './registry.ts'
import { type SavedPluginsNeeds, savedPluginRoutes } from './savedPlugins.ts'

export interface CustomizeNeeds extends Omit<ConnectionsNeeds, 'apps'>, SavedPluginsNeeds {
  /** The domain that the shops are below, where one is known. */
  shops: string | null
}

export function createCustomize({ shops, ...needs }: CustomizeNeeds) {
  const apps = appsFor(shops)
  const connections = createConnections({ ...needs, apps })
  return {
    routes: [...savedPluginRoutes(needs), registryRoute, ...connectorRoutes({ ...needs, apps, connections })],
    bringConnectors: createCloudConnectors(apps, connections),
  }
}
