/** Stand-ins for services that are being built: who needs one already finds it here, without anything in it. */
import { realpathSync, statSync } from 'node:fs'
import type { Handlers } from '#core/channels/types.ts'
import type { PageBridgeNeeds } from '#main/bridge/bridge.ts'
import type { EngineSupervisor } from '#main/engine/supervisor.ts'
import type { StateAccount } from '#main/state/account.ts'
import type { HostStatesNeeds } from '#main/state/state.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { FolderHistory } from '#main/windows/folders.ts'
import type { AppWindowsNeeds } from '#main/windows/windows.ts'

const nothing = () => {}

/** Channels that nobody answers yet. The compiler names them as soon as this is gone. */
export const noAnswers = {} as Handlers<WindowContext>

export const noWebRules = {
  isAppUrl: (url: string) => url.startsWith('app://ridavuz/'),
  openExternalSafely: async () => false,
}

export const noKeepAwake = { pokeKeepAwake: nothing }

export const noAccount: StateAccount &
  PageBridgeNeeds['account'] & { setAccountRefreshScope(engines: ReadonlySet<EngineSupervisor>): void } = {
  accountView: () => ({ signedIn: false, person: null }),
  accountIdOf: () => null,
  captureAccountFence: () => () => false,
  isAccountKnown: () => true,
  setAccountRefreshScope: nothing,
  confirmAccount: async () => true,
  platformBaseUrl: () => null,
  platformToken: async () => null,
  refreshPlatformToken: async () => null,
  platformFetch: fetch,
  platformStreamFetch: fetch,
  onAccountChange: () => nothing,
  beginSignIn: async () => 'unavailable',
  abandonSignIn: nothing,
  signOutAccount: async () => {},
}

export const noHistory: FolderHistory = {
  canonicalFolder(path) {
    try {
      return statSync(path).isDirectory() ? realpathSync.native(path) : null
    } catch {
      return null
    }
  },
  recentFolders: () => [],
  recordRecentFolder: nothing,
  pickedFolders: () => [],
  recordPickedFolder: nothing,
  scratchPreferred: () => false,
  setScratchPreferred: nothing,
}

export const noPluginGrants: Pick<AppWindowsNeeds['services'], 'retireWindowGrants'> &
  Pick<HostStatesNeeds['services'], 'retireInactiveGrants'> = {
  retireWindowGrants: nothing,
  retireInactiveGrants: nothing,
}

export const noShortcuts = { menuAccelerator: (_: string, usual?: string) => usual }

export const noFloating = { isFloatingWindow: () => false, followedMainWindow: () => null, floatingMenuItems: () => [] }
