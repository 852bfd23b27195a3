/** What an account adds to the tools of the agent: saved plugins, connectors, carts, and what the public registry has. */
import type { People } from '#platform/account/people.ts'
import type { Seal } from '#platform/store/seal.ts'
import { createAccess } from './access.ts'
import { appsFor, isServedHere } from './apps.ts'
import { cartRoutes } from './cartRoutes.ts'
import { createCarts } from './carts.ts'
import { cartTools } from './cartTools.ts'
import { createCloudConnectors } from './cloudConnectors.ts'
import { createConnections, type ConnectionsNeeds } from './connections.ts'
import { connectorRoutes } from './connectorRoutes.ts'
import { registryRoute } from './registry.ts'
import { type SavedPluginsNeeds, savedPluginRoutes } from './savedPlugins.ts'
import { signedTools } from './signedTools.ts'
import { signInRoutes } from './signInRoutes.ts'
import { createSignIns } from './signIns.ts'
import { type Tools, toolServerRoute } from './toolServer.ts'

/**
 * `apps` and `signIns` are left out because `createCustomize` makes them itself, from `shops` and
 * from the seal and origin.
 */
export interface CustomizeNeeds extends Omit<ConnectionsNeeds, 'apps' | 'signIns'>, SavedPluginsNeeds {
  people: People
  /** The domain that the shops are below, where one is known. */
  shops: string | null
  seal: Seal
  /** Of this platform. */
  origin(): string
}

/**
 * The order follows the needs: connections take the apps and the sign-ins, and access takes the
 * ids of those apps whose tools this platform serves. Without `shops` there are no carts, and
 * their routes are left out.
 */
export function createCustomize({ shops, seal, origin, ...needs }: CustomizeNeeds) {
  const apps = appsFor(shops)
  const signIns = createSignIns({ ...needs, seal, origin })
  const connections = createConnections({ ...needs, apps, signIns })
  const access = createAccess(apps.filter(isServedHere).map(({ id }) => id))
  const carts = shops && createCarts({ ...needs, shops })

  // Finds the tools behind a key that a computer sends. The person and their usable connections
  // are looked up on each call, so nothing is remembered here. Null if the key belongs to nobody,
  // the connector isn't usable, or its tools aren't served here.
  function toolsFor(key: string, connector: string): Tools | null {
    const person = access.personOf(key)
    const usable = person && connections.usableBy(person).find(({ app }) => app.id === connector)
    if (!usable || !isServedHere(usable.app)) return null
    const { app, connection } = usable
    // Of the apps served here, one without a sign-in is taken to be the carts.
    if (!app.oauth) return carts ? cartTools(carts, connection.id) : null
    return signedTools(usable, connections.serverOf(connection, app))
  }

  // `handOutKeys`, `bringConnectors` and `toolsFor` share one `access`, so a key that is handed
  // out is known when it comes back.
  return {
    routes: [
      ...savedPluginRoutes(needs),
      registryRoute,
      ...connectorRoutes({ ...needs, apps, connections }),
      ...signInRoutes({ ...needs, apps, connections, signIns }),
      ...(carts ? cartRoutes(carts, { ...needs, connections }) : []),
      toolServerRoute(toolsFor),
    ],
    handOutKeys: access.handOut,
    bringConnectors: createCloudConnectors({ apps, connections, access, origin }),
  }
}
