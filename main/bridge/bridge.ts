/**
 * Everything between the pages and the host. Pages ask over named channels; each call is checked here (who asks, and
 * with what) before the service that answers hears of it. Requests and event streams to the Engine and the platform are
 * the bridge's own work.
 */
import type { Handlers, WindowInvocation } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { UpdateState } from '#core/records/hostState.ts'
import type { Listen } from '#core/signal.ts'
import type { Page, Shell } from '#desktop/shell.ts'
import type { EngineRegistry, EngineSupervisor } from '#main/engine/engine.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { HostStates } from '#main/state/state.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { createTransfers } from '#main/transfers/transfers.ts'
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'
import { createPersonCheck, type PlatformAccount } from './account.ts'
import { type ComputerUseService, computerUseHandlers } from './computerUse.ts'
import { createFences } from './fence.ts'
import { createGestureGate } from './gesture.ts'
import { type HandOverServices, handOverHandlers } from './handOver.ts'
import { createPatience } from './network.ts'
import { personalDataHandlers } from './personalData.ts'
import { createPlatformRest } from './platformRest.ts'
import { createRequests } from './requests.ts'
import { createSenderCheck } from './sender.ts'
import { createSharing } from './sharing.ts'
import { type SignInService, signInHandlers } from './signIn.ts'
import { createStreams } from './streams.ts'
import { createTargets } from './targets.ts'

export interface PageBridgeNeeds {
  shell: Pick<Shell, 'app' | 'bridge' | 'dialogs' | 'outside'>
  clock: Clock
  fetch: Fetch
  uuid(): string
  windowContexts: WindowContexts
  isAppUrl(url: string): boolean
  texts: Pick<HostTexts, 'hostTranslate'>
  engines: Pick<EngineRegistry<WindowContext>, 'accountEngineFor' | 'ensureAccountEngine'>
  account: PlatformAccount & SignInService & AccountChanges
  state: Pick<HostStates, 'hostStateFor' | 'broadcastHostState' | 'accountIncarnation' | 'refreshDiskSpaceNow'>
  services: PageBridgeServices
}

export interface AccountChanges {
  /**
   * Another account, session or sign-in state holds at an Engine, or (`wide`) at all of them. That nobody could read the
   * account for a moment is no change.
   */
  onAccountChange: Listen<[engine: EngineSupervisor | null, wide: boolean]>
}

export interface PageBridgeServices extends ComputerUseService, HandOverServices {
  logError(context: string, error: unknown): void
  updateStateForPages(): UpdateState | null
  /** Work begins: the computer should stay awake. */
  pokeKeepAwake(): void
  /** Withdraws what plugins' interfaces in a page may do. */
  retireWindowGrants(page: Page): void
}

/** All others let some service work, and what that did may show in the next answer of an Engine. */
const changesNothing = new Set<WindowInvocation>(['vl:state', 'vl:request', 'vl:subscribe', 'vl:unsubscribe'])

export type PageBridge = ReturnType<typeof createPageBridge>

export function createPageBridge(needs: PageBridgeNeeds) {
  const { shell, clock, windowContexts, isAppUrl, texts, engines, state, services } = needs
  const { accountEngineFor } = engines
  const { logError } = services
  const platformRest = createPlatformRest(clock)
  const patient = createPatience()
  const account = { ...needs.account, platformFetch: patient(platformRest.guard(needs.account.platformFetch)) }

  /** A new version waits for the work to end, or is being installed. */
  function updateIsHolding() {
    const phase = services.updateStateForPages()?.phase
    return phase === 'waiting' || phase === 'installing'
  }

  function whatHoldsUpdate() {
    const commands = services.updateStateForPages()?.commands?.join(', ')
    return commands ? texts.hostTranslate('update.waits_for', { commands }) : texts.hostTranslate('update.holding')
  }

  const person = { account, accountEngineFor }
  const fence = createFences({ accountEngineFor, accountIdOf: account.accountIdOf })
  const { isPersonKnown } = createPersonCheck(person)
  const sharing = createSharing(clock)
  const resolveRequestTarget = createTargets({ ...person, fetch: patient(needs.fetch) })
  const { accountIncarnation, hostStateFor, refreshDiskSpaceNow } = state
  const road = { ...person, clock, fence, resolveRequestTarget, sharing }
  const requests = createRequests({
    ...road,
    accountIncarnation,
    services: { logError, updateIsHolding, whatHoldsUpdate, pokeKeepAwake: services.pokeKeepAwake },
  })
  const streams = createStreams({ ...road, uuid: needs.uuid, refreshDiskSpaceNow })
  const { forwardRequest } = requests
  const forgetAnswers = () => {
    sharing.end('engine')
    sharing.end('platform')
  }
  const { endSubscriptions, endPlatformStreams } = streams
  const saving = { shell, fence, forwardRequest, isPersonKnown, logError }

  /** Binds the handlers of all channels, and begins to follow what ends a page's streams. Done once, before any page. */
  function registerMainIpc(handlers: Handlers<WindowContext>) {
    account.onAccountChange((engine, wide) => {
      platformRest.end()
      endSubscriptions(wide ? undefined : engine)
      for (const window of liveContexts(windowContexts)) {
        const concerned = wide || accountEngineFor(window) === engine || window.engine === engine
        if (concerned) services.retireWindowGrants(window.window.page)
      }
    })
    shell.app.onWake(() => {
      // The lines of before are dead, though nothing says so yet.
      platformRest.end()
      endPlatformStreams()
    })
    const { registerIpcHandler } = createSenderCheck({
      shell,
      windowContexts,
      isAppUrl,
      answered(name) {
        if (!changesNothing.has(name)) forgetAnswers()
      },
    })
    for (const name of Object.keys(handlers) as WindowInvocation[]) registerIpcHandler(name, handlers[name])
  }

  return {
    fence,
    forwardRequest,
    endSubscriptions,
    endPlatformStreams,
    updateIsHolding,
    /** For a service that has changed something at an Engine or the platform by itself. */
    forgetAnswers,
    registerMainIpc,
    /** What the bridge answers itself; the others come from their services. */
    handlers: {
      ...requests.handlers,
      ...streams.handlers,
      ...signInHandlers({ account, engines, state, texts, endSubscriptions, logError }),
      ...personalDataHandlers({ ...saving, texts, hostStateFor }),
      ...createTransfers({ ...saving, accountIncarnation }).handlers,
      ...computerUseHandlers({
        shell,
        texts,
        services,
        requireUserGesture: createGestureGate({ clock, isAppUrl, updateIsHolding }),
      }),
      ...handOverHandlers({ shell, hostStateFor, services }),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
