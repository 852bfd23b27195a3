/** Stand-ins for services that are being built: who needs one already finds it here, without anything in it. */
import type { Handlers } from '#core/channels/types.ts'
import type { HostStatesNeeds } from '#main/state/state.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { AppWindowsNeeds } from '#main/windows/windows.ts'

const nothing = () => {}

/** Channels that nobody answers yet. The compiler names them as soon as this is gone. */
export const noAnswers = {} as Handlers<WindowContext>

export const noWebRules = {
  isAppUrl: (url: string) => url.startsWith('app://ridavuz/'),
  openExternalSafely: async () => false,
}

export const noPluginGrants: Pick<AppWindowsNeeds['services'], 'retireWindowGrants'> &
  Pick<HostStatesNeeds['services'], 'retireInactiveGrants'> = {
  retireWindowGrants: nothing,
  retireInactiveGrants: nothing,
}
