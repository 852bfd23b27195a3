/**
 * Services of the host that aren't there yet, as the others see them: off, empty, "unavailable". A service that comes
 * takes its lines out of here and is joined in `host.ts`; pages see it once `bridge/bridge.ts` no longer leaves it out.
 */
import type { Handlers, WindowInvocation } from '#core/channels/types.ts'
import type { WindowContext } from '#main/windows/context.ts'

/** Channels that one later service answers alone. */
type LaterInvocation = Extract<WindowInvocation, 'vl:provider-sign-in' | 'vl:find-plugin-catalogs'>

export interface HostServices {
  handlers: Handlers<WindowContext, LaterInvocation>
}

export const createHostServices = (): HostServices => ({
  handlers: noAnswers,
})

const noAnswers: HostServices['handlers'] = {
  'vl:provider-sign-in': (_, command) => signInFlow(command),
  'vl:find-plugin-catalogs': () => [],
}

const signInFlow = (command: string | { command: string }) => ({
  state:
    (typeof command === 'string' ? command : command.command) === 'start' ? ('failed' as const) : ('idle' as const),
})
