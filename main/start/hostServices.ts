/**
 * Services of the host that aren't there yet, as the others see them: off, empty, "unavailable". A service that comes
 * takes its lines out of here and is joined in `host.ts`; pages see it once `bridge/bridge.ts` no longer leaves it out.
 */
import type { Handlers, WindowInvocation } from '#core/channels/types.ts'
import type { AppInfo } from '#core/records/application.ts'
import type { ComputerUseControl, ComputerUsePermission, ComputerUseState } from '#core/records/computerUse.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import type { EngineSupervisor } from '#main/engine/supervisor.ts'
import type { Environment } from '#main/run/run.ts'
import type { WindowContext } from '#main/windows/context.ts'

/** Channels that one later service answers alone. */
type LaterInvocation = Extract<WindowInvocation, 'vl:provider-sign-in' | 'vl:find-plugin-catalogs' | 'vl:chrome-target'>

export interface HostServices {
  handlers: Handlers<WindowContext, LaterInvocation>

  releaseChromeTarget(engine: EngineSupervisor | null): Promise<void>

  // The agent at this computer
  initComputerUse(): Promise<void>
  readonly onComputerUseChange: Listen<[state: ComputerUseState]>
  readComputerUseState(): ComputerUseState
  refreshComputerUseState(): Promise<ComputerUseState>
  setComputerUseEnabled(enabled: boolean): Promise<ComputerUseState>
  controlComputerUse(action: ComputerUseControl): Promise<ComputerUseState>
  respondComputerUseConsent(consent: string, allow: boolean): Promise<ComputerUseState>
  requestComputerUsePermission(permission: ComputerUsePermission): Promise<ComputerUseState>
  stopComputerUse(): Promise<void>
  watchEngineForComputerUse(engine: EngineSupervisor): void

  /** Variables for every Engine, each service's in its turn. */
  engineEnvironment: (() => Environment)[]
}

export function createHostServices({ platform }: { platform: AppInfo['platform'] }): HostServices {
  const nothing = () => {}
  const later = async () => {}
  const off: ComputerUseState = {
    platform,
    available: false,
    enabled: false,
    running: false,
    mode: 'off',
    cleanupPending: false,
    permissions: { accessibility: 'unknown', screenRecording: 'unknown' },
    checks: [],
    sessions: [],
    pendingConsent: null,
    error: null,
  }
  const stillOff = async () => off

  return {
    handlers: noAnswers,
    releaseChromeTarget: later,
    initComputerUse: later,
    onComputerUseChange: createSignal<[ComputerUseState]>().on,
    readComputerUseState: () => off,
    refreshComputerUseState: stillOff,
    setComputerUseEnabled: stillOff,
    controlComputerUse: stillOff,
    respondComputerUseConsent: stillOff,
    requestComputerUsePermission: stillOff,
    stopComputerUse: later,
    watchEngineForComputerUse: nothing,
    engineEnvironment: [],
  }
}

const noAnswers: HostServices['handlers'] = {
  'vl:provider-sign-in': (_, command) => signInFlow(command),
  'vl:find-plugin-catalogs': () => [],
  'vl:chrome-target': () => ({ status: 'unavailable' }),
}

const signInFlow = (command: string | { command: string }) => ({
  state:
    (typeof command === 'string' ? command : command.command) === 'start' ? ('failed' as const) : ('idle' as const),
})
