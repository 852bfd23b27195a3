/** Where the window is. Who asked for something that takes a while may have gone elsewhere, and isn't called back. */
import { currentRoute } from '#renderer/foundation/routes/navigation.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'

/** Two are the same text when the folder, the person, the open conversation and what lies over it are the same. */
export function placeOf({ state }: HostView, { activeId }: Pick<AppState, 'activeId'>): string {
  return JSON.stringify([state.workspace, state.account.person?.id, activeId, currentRoute().kind])
}
