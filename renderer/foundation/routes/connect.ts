/** Asking, from anywhere, for the dialog that connects a model provider or an agent. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

/** Nothing in it is needed; what is there takes the dialog further. */
export interface ConnectRequest {
  /** A provider, by its route or kind. */
  provider?: string
  /** Puts another key in place of the stored one. */
  replace?: boolean
  /** Somebody asked for this very key or sign-in. */
  ask?: boolean
  /** The conversation that gets the chosen model. */
  threadId?: string
  /** An external agent to look at. */
  agent?: string
  fleetModels?: boolean
  /** Goes straight to the provider's next step. */
  selectProvider?: boolean
  /** Ends as soon as the provider is connected, without a choice of model. */
  connectOnly?: boolean
  onConnected?: () => void
}

const store = createStore<{ request: ConnectRequest | null }>(() => ({ request: null }))

export const openConnect = (request: ConnectRequest = {}): void => store.setState({ request })
export const closeConnect = (): void => store.setState({ request: null })
export const useConnectRequest = (): ConnectRequest | null => useStore(store, ({ request }) => request)
