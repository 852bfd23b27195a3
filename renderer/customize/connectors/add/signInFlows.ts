/**
 * Connects services elsewhere, which may want the person to sign in. The Engine's own command does that in the browser; the
 * host starts it and says how it stands. Each connector has one flow: a new one, or giving up, makes all that an earlier one
 * still hears count for nothing.
 */
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import { CONNECTOR_CATALOG } from '#core/records/connectorCatalog.ts'
import type { McpSignInCommand, SignInFlowState } from '#core/records/connectors.ts'
import { reconnectMcpServer } from '#renderer/apps/connectors/reconnect.ts'
import { addMcpServer, listMcpServers } from '#renderer/apps/connectors/requests.ts'
import { responseProblemText } from '#renderer/apps/records/answers.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

export interface SignInFlow {
  state: 'working' | 'waiting' | 'failed'
  /** Where the person signs in, while that is waited for. */
  url: string | null
  problem: string | null
}

/** It goes on by itself, or waits for the person. */
export const isUnderWay = (flow: SignInFlow | undefined): boolean => !!flow && flow.state !== 'failed'

export type SignInFlows = ReadonlyMap<string, SignInFlow>

/** A host may have no such command. */
type Api = Pick<HostApi, 'request'> & Partial<Pick<HostApi, 'mcpSignIn' | 'noteFailure'>>

const SIGN_IN_POLL_MS = 1000

const working: SignInFlow = { state: 'working', url: null, problem: null }

export function createSignInFlows(api: Api, onDone: (name: string) => void, clock: Clock = systemClock) {
  const store = createStore<{ flows: SignInFlows }>(() => ({ flows: new Map() }))
  /** The newest flow of each connector, with what ends its waiting. */
  const running = new Map<string, { stop(): void }>()

  function show(name: string, flow: SignInFlow | null) {
    const flows = new Map(store.getState().flows)
    if (flow) flows.set(name, flow)
    else flows.delete(name)
    store.setState({ flows })
  }

  /** Answers whether the flow is still the one that counts. */
  function begin(name: string) {
    const own = { stop: () => {} }
    running.get(name)?.stop()
    running.set(name, own)
    show(name, working)
    return () => running.get(name) === own
  }

  function fail(name: string, problem: TextKey | { text: string }): false {
    show(name, { state: 'failed', url: null, problem: typeof problem === 'string' ? translate(problem) : problem.text })
    return false
  }

  const ask = async (command: McpSignInCommand['command'], server: string): Promise<SignInFlowState | null> =>
    (await api.mcpSignIn?.({ command, server }).catch(() => null)) ?? null

  /** `isFirst`: that it wants a sign-in is no failure yet. */
  async function finish(name: string, isCurrent: () => boolean, isFirst: boolean): Promise<boolean | 'auth'> {
    const { ok, connection, problem } = await reconnectMcpServer(api, name)
    if (!isCurrent()) return false
    if (ok) {
      show(name, null)
      onDone(name)
      return true
    }
    if (isFirst && connection?.auth_required) return 'auth'
    if (connection?.auth_required) fail(name, 'connectors.sign_in_incomplete')
    else fail(name, problem ? { text: problem } : 'connectors.connect_failed')
    onDone(name)
    return false
  }

  async function connect(name: string, url: string): Promise<void> {
    const isCurrent = begin(name)
    const list = await listMcpServers(api)
    if (!isCurrent()) return
    if (!list) return void fail(name, 'connectors.not_saved')
    const known = list.servers.find((server) => server.name === name)
    if (known && (known.command || known.url !== url || !known.enabled)) {
      return void fail(name, 'connectors.config_changed')
    }
    if (!known) {
      const tools = CONNECTOR_CATALOG.find((entry) => entry.url === url)?.enabledTools
      const only = tools && { enabled_tools: [...tools] }
      const answer = await addMcpServer(api, list.revision, { name, url, enabled: true, ...only })
      if (!isCurrent()) return
      if (!answer || !isDone(answer)) {
        const text = responseProblemText(answer)
        return void fail(name, text ? { text } : 'connectors.not_saved')
      }
    }
    onDone(name)
    if ((await finish(name, isCurrent, true)) === 'auth') await signInAs(isCurrent, name, url)
  }

  async function signInAs(isCurrent: () => boolean, name: string, url: string): Promise<void> {
    const list = await listMcpServers(api)
    if (!isCurrent()) return
    const known = list?.servers.find((server) => server.name === name)
    if (!known?.enabled || known.command || known.url !== url) return void fail(name, 'connectors.config_changed')
    if (!api.mcpSignIn) return void fail(name, 'connectors.sign_in_elsewhere')
    show(name, working)
    const answer = await ask('start', name)
    if (!isCurrent()) return
    if (answer?.state === 'connected') return void finish(name, isCurrent, false)
    if (answer?.state !== 'waiting') return void fail(name, 'connectors.sign_in_failed')
    wait(name, isCurrent, answer.url)
  }

  /** Until the host knows how it ended, the person gives up, or the page goes. */
  function wait(name: string, isCurrent: () => boolean, url: string | null) {
    const shown = store.getState().flows.get(name)
    if (shown?.state !== 'waiting' || shown.url !== url) show(name, { state: 'waiting', url, problem: null })
    running.get(name)!.stop = clock.after(SIGN_IN_POLL_MS, async () => {
      const answer = await ask('status', name)
      if (!isCurrent()) return
      if (answer?.state === 'waiting') return wait(name, isCurrent, answer.url)
      if (answer?.state === 'connected') {
        show(name, working)
        return void finish(name, isCurrent, false)
      }
      if (answer?.state === 'idle') return show(name, null)
      fail(name, 'connectors.sign_in_failed')
    })
  }

  function forget(name: string) {
    running.get(name)?.stop()
    running.delete(name)
  }

  return {
    store,
    connect,
    signIn: (name: string, url: string) => signInAs(begin(name), name, url),
    cancel(name: string) {
      forget(name)
      void ask('cancel', name)
      show(name, null)
      onDone(name)
    },
    /** The host goes on by itself: whoever has begun to sign in can still finish. */
    leave() {
      for (const name of [...running.keys()]) forget(name)
    },
  }
}
