/** What an account adds to the tools of the agent: saved plugins, connectors, carts, and what the public registry has. */
import { appsFor } from './apps.ts'
import { createCartAccess } from './cartAccess.ts'
import { cartRoutes } from './cartRoutes.ts'
import { createCarts } from './carts.ts'
import { cartServerRoute } from './cartServer.ts'
import { createCloudConnectors } from './cloudConnectors.ts'
import { createConnections, type ConnectionsNeeds } from './connections.ts'
import { connectorRoutes } from './connectorRoutes.ts'
import { registryRoute } from './registry.ts'
import { type SavedPluginsNeeds, savedPluginRoutes } from './savedPlugins.ts'

export interface CustomizeNeeds extends Omit<ConnectionsNeeds, 'apps'>, SavedPluginsNeeds {
  /** The domain that the shops are below, where one is known. */
  shops: string | null
  /** Of this platform. */
  origin(): string
}

export function createCustomize({ shops, origin, ...needs }: CustomizeNeeds) {
  const apps = appsFor(shops)
  const connections = createConnections({ ...needs, apps })
  const access = createCartAccess()
  const carts = shops && createCarts({ ...needs, shops })
  return {
    routes: [
      ...savedPluginRoutes(needs),
      registryRoute,
      ...connectorRoutes({ ...needs, apps, connections }),
      ...(carts ? [...cartRoutes(carts, { ...needs, connections }), cartServerRoute(carts, access.connectionOf)] : []),
    ],
    handOutKeys: access.handOut,
    bringConnectors: createCloudConnectors({ apps, connections, access, origin }),
  }
}
