/** Joins pages and host while some services are still missing. What is there already takes the place of its stand-in. */
import { randomUUID } from 'node:crypto'
import type { Handlers } from '#core/channels/types.ts'
import { createPageBridge, type PageBridgeNeeds } from '#main/bridge/bridge.ts'
import { createPatientFetch } from '#main/bridge/network.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { Host } from './host.ts'

/**
 * Fallbacks that the spread of `host.account` replaces key by key. `accountIdOf` is left out of
 * the type because `host.account` has to bring it.
 */
const noPlatform: Omit<PageBridgeNeeds['account'], 'accountIdOf'> = {
  confirmAccount: async () => true,
  platformBaseUrl: () => null,
  platformToken: async () => null,
  refreshPlatformToken: async () => null,
  platformFetch: fetch,
  platformStreamFetch: fetch,
  onAccountChange: () => () => {},
  beginSignIn: async () => 'unavailable',
  abandonSignIn() {},
  signOutAccount: async () => {},
}

export function openFirstRoad(host: Host) {
  const bridge = createPageBridge({
    ...host,
    fetch: createPatientFetch(),
    uuid: randomUUID,
    isAppUrl: (url) => url.startsWith('app://ridavuz/'),
    account: { ...noPlatform, ...host.account },
    services: {
      // These two come first so that a service of the same name in the spreads below replaces
      // them.
      pokeKeepAwake() {},
      openExternalSafely: async () => false,
      ...host.services,
      ...host.diagnostics,
      ...host.plugins,
    },
  })
  // The bridge is spread last, so its handler wins when the host answers the same channel; nothing
  // throws here as it would in `joinHandlers`.
  const handlers: Partial<Handlers<WindowContext>> = { ...host.handlers, ...bridge.handlers }
  // The cast is needed because the record is still partial as far as the compiler knows.
  bridge.registerMainIpc(handlers as Handlers<WindowContext>)
}
