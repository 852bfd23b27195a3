/**
 * Channels of services that aren't there yet: off, empty. A service that comes takes its line out of here; pages see it once
 * `bridge/bridge.ts` no longer leaves it out.
 */
import type { Handlers, WindowInvocation } from '#core/channels/types.ts'
import type { WindowContext } from '#main/windows/context.ts'

type LaterInvocation = Extract<WindowInvocation, 'vl:provider-sign-in' | 'vl:find-plugin-catalogs'>

export const laterHandlers: Handlers<WindowContext, LaterInvocation> = {
  'vl:provider-sign-in': (_, command) => ({
    state: (typeof command === 'string' ? command : command.command) === 'start' ? 'failed' : 'idle',
  }),
  'vl:find-plugin-catalogs': () => [],
}
