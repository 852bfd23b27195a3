/** Joins pages and host while some services are still missing: what these would answer, nobody does. */
import { randomUUID } from 'node:crypto'
import type { Handlers } from '#core/channels/types.ts'
import { createPageBridge } from '#main/bridge/bridge.ts'
import { createPatientFetch } from '#main/bridge/network.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { Host } from './host.ts'

export function openFirstRoad(host: Host) {
  const { services, diagnostics, plugins } = host
  const bridge = createPageBridge({
    ...host,
    fetch: createPatientFetch(),
    uuid: randomUUID,
    isAppUrl: (url) => url.startsWith('app://ridavuz/'),
    account: {
      ...host.account,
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
    },
    services: {
      ...services,
      ...diagnostics,
      ...plugins,
      pokeKeepAwake() {},
      openExternalSafely: async () => false,
    },
  })
  const handlers: Partial<Handlers<WindowContext>> = { ...host.handlers, ...bridge.handlers }
  bridge.registerMainIpc(handlers as Handlers<WindowContext>)
}
