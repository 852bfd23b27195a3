/**
 * A cloud computer holds keys in its memory alone, so one can be missing at any time. Before a message goes there, this
 * looks whether the model's provider has its key, and asks the person for it.
 */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { ModelFields, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

type CloudProviders = Exclude<Awaited<ReturnType<ThreadCommands['cloudProviders']>>, 'gone' | null>
type Provider = CloudProviders['providers'][number]

export interface CloudKeyAsk {
  provider: Provider
  commands: Pick<ThreadCommands, 'setKey'>
  done(saved: boolean): void
}

export type KeyCheck = 'ready' | 'gone' | 'unconfirmed' | 'cancelled' | 'failed'

interface State {
  ask: CloudKeyAsk | null
  /** A key went out, and nobody has said what became of it. Until the page is loaded anew no other one follows. */
  isUnconfirmed: boolean
}

const store = createStore<State>(() => ({ ask: null, isUnconfirmed: false }))

export const useKeyAsk = (): CloudKeyAsk | null => useStore(store, ({ ask }) => ask)

export const markKeyUnconfirmed = (): void => store.setState({ isUnconfirmed: true })

export function closeKeyAsk(ask: CloudKeyAsk, saved: boolean): void {
  if (store.getState().ask !== ask) return
  store.setState({ ask: null })
  ask.done(saved)
}

/** Whom a model is asked of, among those that the computer knows. */
export function providerFor({ current, providers }: CloudProviders, route: ModelFields): Provider | null {
  const { model_provider_id: id, model_provider } = route
  if (id) return providers.find(({ routeId }) => routeId === id) ?? null
  const name = model_provider ?? current
  if (!name) return null
  return (
    providers.find(({ routeId }) => routeId === name) ??
    providers.find(({ id, routeId }) => id === name && (routeId === null || routeId === id)) ??
    null
  )
}

const open = ['configured', 'no_auth', 'local']

/** May ask the person for a key, and wait for it. */
export async function ensureModelKey(
  commands: Pick<ThreadCommands, 'cloudProviders' | 'setKey'>,
  route: ModelFields,
): Promise<KeyCheck> {
  const hindrance = (): KeyCheck | null => {
    const { ask, isUnconfirmed } = store.getState()
    return isUnconfirmed ? 'unconfirmed' : ask ? 'failed' : null
  }
  const before = hindrance()
  if (before) return before
  const known = await commands.cloudProviders()
  const now = hindrance()
  if (now) return now
  if (known === 'gone') return 'gone'
  const provider = known && providerFor(known, route)
  if (!provider?.credentialState) return 'failed'
  if (open.includes(provider.credentialState)) return 'ready'
  if (provider.credentialState !== 'missing' || provider.id === 'custom') return 'failed'
  const isSaved = await new Promise<boolean>((done) => store.setState({ ask: { provider, commands, done } }))
  if (isSaved) return 'ready'
  return store.getState().isUnconfirmed ? 'unconfirmed' : 'cancelled'
}

const problems: Record<Exclude<KeyCheck, 'ready'>, TextKey> = {
  gone: 'cloud_key.computer_gone',
  unconfirmed: 'cloud_key.unconfirmed',
  cancelled: 'cloud_key.cancelled',
  failed: 'cloud_key.check_failed',
}

export const keyProblem = (check: Exclude<KeyCheck, 'ready'>): TextKey => problems[check]
