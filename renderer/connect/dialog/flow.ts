/**
 * From "I have no model" to a provider that is connected and a model that is chosen: which step the dialog shows, and what
 * leads from one to the next. It knows nothing of how the steps look.
 */
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import type { EngineModel } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { copySetupCommand } from '#renderer/connect/agents/setup.ts'
import type { ProviderGroup } from '#renderer/connect/providers/groups.ts'
import type { PastedKey } from '#renderer/connect/providers/pastedKey.ts'
import { isHostSignIn } from '#renderer/connect/signIn/attempts.ts'
import { createSignIn } from '#renderer/connect/signIn/signIn.ts'
import { FleetPoolPanel } from '#renderer/connect/slots.ts'
import { externalAgentsEnabled, listExternalAgents } from '#renderer/foundation/engine/externalAgents.ts'
import { loadProviderModels, providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { isProviderConnected, isProviderPickable, routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { type KeySaveOutcome, loadProviders } from '#renderer/foundation/engine/providers.ts'
import { latest } from '#renderer/foundation/latest.ts'
import type { Toasts } from '#renderer/foundation/notices/toasts.ts'
import { closeConnect, type ConnectRequest, openConnect } from '#renderer/foundation/routes/connect.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { type ChoiceProblem, chooseModel } from './chooseModel.ts'
import type { ConnectStep } from './steps.ts'

export interface ConnectState {
  /** Null while they are read. */
  providers: readonly EngineProvider[] | null
  /** The route that the Engine works with now. */
  current: string | null
  hasFailed: boolean
  agents: readonly ExternalAgent[]
  step: ConnectStep
}

export interface ConnectFlowNeeds {
  api: HostApi
  /** The folder that the window shows. */
  workspace: string | null
  toasts: Toasts
  clock?: Clock
}

export type ConnectFlow = ReturnType<typeof createConnectFlow>

export function createConnectFlow({ api, workspace, toasts, clock = systemClock }: ConnectFlowNeeds) {
  const store = createStore<ConnectState>(() => ({
    providers: null,
    current: null,
    hasFailed: false,
    agents: [],
    step: { kind: 'list' },
  }))
  const beginStay = latest()
  /** Holds until the person goes on from here or leaves the dialog. Whoever asks something keeps it, and then looks. */
  let isHere = beginStay()
  /** What is still under way comes too late from here on. */
  const begin = () => (isHere = beginStay())
  const beginReading = latest()
  let request: ConnectRequest = {}
  /** Back leads to its members. */
  let group: ProviderGroup | null = null

  const show = (step: ConnectStep) => store.setState({ step })
  function go(step: ConnectStep) {
    begin()
    show(step)
  }
  const goBackTo = () => show(group ? { kind: 'variants', group } : { kind: 'list' })

  const signIn = createSignIn({ api, workspace, clock, begin, show, finishConnect })

  // Reading --------------------------------------------------------------------------------------------------------------

  async function read() {
    const isLatest = beginReading()
    const isStillHere = isHere
    store.setState({ providers: null, hasFailed: false })
    void readAgents(isLatest)
    const list = await loadList()
    if (!isLatest()) return
    if (!list) return store.setState({ hasFailed: true })
    const { providers } = list
    store.setState(list)
    const wanted = request.provider
    const asked = wanted
      ? (providers.find((one) => routeIdOf(one) === wanted) ?? providers.find(({ id }) => id === wanted))
      : undefined
    if (asked && isStillHere()) leadTo(asked)
  }

  async function loadList() {
    const list = await loadProviders(api)
    if (!list) return null
    const { current } = list
    const providers = list.providers.filter(
      (one) => !isHostSignIn(one) || api.providerSignIn || isProviderConnected(one, current),
    )
    return { providers, current }
  }

  /** One of them is connected now, and Back leads to a list that says so. */
  async function renew() {
    const { providers: before } = store.getState()
    const list = await loadList()
    if (!list || store.getState().providers !== before) return
    const { providers } = list
    const now = (old: EngineProvider) => providers.find((one) => routeIdOf(one) === routeIdOf(old)) ?? old
    group &&= { ...group, members: group.members.map(now) }
    store.setState(list)
    if (group && store.getState().step.kind === 'variants') show({ kind: 'variants', group })
  }

  function leadTo(provider: EngineProvider) {
    const { ask, replace, selectProvider } = request
    if (isHostSignIn(provider) && ask && api.providerSignIn) return void signIn.start(provider)
    if (!isHostSignIn(provider) && (replace || ask)) {
      // Who signs in to it has no key to enter.
      if (ask && provider.browserConnect) return go({ kind: 'methods', provider })
      return go({ kind: 'key', provider, replace: !ask })
    }
    if (selectProvider) pick(provider)
  }

  async function readAgents(isLatest: () => boolean) {
    const { agent, provider } = request
    const isStillHere = isHere
    if ((provider && !agent) || !externalAgentsEnabled()) return
    const listed = (await listExternalAgents(api)) ?? []
    if (!isLatest()) return
    // Whoever is missing and can't be helped leads nowhere.
    const agents = listed.filter((one) => one.found || one.custom || copySetupCommand(one))
    store.setState({ agents })
    const service = agents.find(({ id }) => id === agent)
    if (service && isStillHere()) go({ kind: 'agent', service })
  }

  // From step to step ----------------------------------------------------------------------------------------------------

  function pick(provider: EngineProvider) {
    const { current } = store.getState()
    if (!isProviderPickable(provider, current)) return
    const { credentialState: state, browserConnect } = provider
    begin()
    if (state === 'configured') {
      if (request.connectOnly) finishConnect(provider)
      else show({ kind: 'models', provider, forNow: provider.credentialScope === 'session' })
    } else if (isHostSignIn(provider)) void signIn.start(provider)
    else if (state === 'local' || state === 'no_auth') void checkLocal(provider)
    else show(browserConnect ? { kind: 'methods', provider } : { kind: 'key', provider, replace: false })
  }

  async function checkLocal(provider: EngineProvider) {
    const isLatest = begin()
    show({ kind: 'local', provider, busy: true })
    const list = await loadProviderModels(api, provider.id, true, { route: provider.model_provider_id })
    if (!isLatest()) return
    if (list?.reachable && list.models.length > 0) show({ kind: 'models', provider, forNow: false })
    else show({ kind: 'local', provider, busy: false })
  }

  /** The provider is connected now. */
  function finishConnect(provider: EngineProvider, saved?: KeySaveOutcome) {
    const { replace, ask, connectOnly } = request
    const isEnd = Boolean(replace || ask || connectOnly)
    const forNow = saved === 'saved_for_now'
    const route = routeIdOf(provider)
    const offersFleet = isFilled(FleetPoolPanel) && (replace || ask)
    toasts.add({
      title: translateLive('connect.ready_toast', { provider: providerDisplayName(provider) }),
      ...(isEnd && forNow && { description: translateLive('connect.key_for_now') }),
      ...(offersFleet && {
        actionProps: {
          children: translateLive('fleet.pool.title'),
          onClick: () => openConnect({ provider: route, selectProvider: true, fleetModels: true }),
        },
      }),
    })
    if (isEnd) return end()
    go({ kind: 'models', provider, forNow })
    void renew()
  }

  /** Ends with the model, or answers why it can't be had. */
  async function choose(provider: EngineProvider, model: EngineModel): Promise<ChoiceProblem | null> {
    const isStillHere = isHere
    const refused = await chooseModel(api, provider, model, request.threadId)
    if (!isStillHere()) return null
    if (!refused) end()
    return refused
  }

  /** All that was wanted is done. */
  function end() {
    const { onConnected } = request
    onConnected?.()
    closeConnect()
  }

  async function back() {
    const isLatest = begin()
    const { kind } = store.getState().step
    if (kind === 'agent' || kind === 'variants') group = null
    goBackTo()
    if (kind !== 'browser') return
    const done = await signIn.takeBack()
    if (done && isLatest()) finishConnect(done)
  }

  return {
    store,
    request: () => request,
    read,
    /** Somebody asks for the dialog, or for something else while it is open. */
    ask(next: ConnectRequest) {
      request = next
      void read()
    },
    pick(provider: EngineProvider) {
      if (store.getState().step.kind === 'list') group = null
      pick(provider)
    },
    paste({ provider, key }: PastedKey) {
      group = null
      const replace = isProviderConnected(provider, store.getState().current)
      go({ kind: 'key', provider, replace, initialKey: key })
    },
    openGroup(next: ProviderGroup) {
      group = next
      go({ kind: 'variants', group: next })
    },
    openAgent(service: ExternalAgent) {
      group = null
      go({ kind: 'agent', service })
    },
    enterKey: (provider: EngineProvider) => go({ kind: 'key', provider, replace: false }),
    startBrowserSignIn: (provider: EngineProvider) => void signIn.start(provider),
    checkLocal: (provider: EngineProvider) => void checkLocal(provider),
    finishConnect,
    choose,
    back: () => void back(),
    /** The dialog is gone: nothing that is under way may still show, and no sign-in stays open. */
    leave() {
      begin()
      beginReading()
      void signIn.takeBack()
    },
  }
}
