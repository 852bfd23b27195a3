import type { StoreApi } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import type { ToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { MarksStore } from './marks.ts'

/** Stores, not their states: an action looks again after every wait. */
export interface ActionNeeds {
  api: HostApi
  app: StoreApi<AppState>
  registry: SessionRoster
  toasts: ToastManager
  marks: MarksStore
  person(): string | null
  /** Stops the turn of a conversation, and what waits behind it. Answers whether it will end. */
  stopTurn(id: string): Promise<boolean>
  /** Another one once the window has gone elsewhere. */
  place(): string
  /** Before the list opens something. */
  onNavigate(): void
}

export const summariesOf = ({ api }: ActionNeeds) => threadSummaries(api).store.getState().rows

export async function reloadLists({ api, app }: ActionNeeds): Promise<void> {
  await Promise.all([app.getState().refresh(), threadSummaries(api).reload()])
}
