import type { CrewRegistry } from '#renderer/foundation/notices/crewTypes.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import type { AppActions } from '#renderer/foundation/state/window/types.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

export interface HomeNeeds extends HostView {
  app: Pick<AppActions, 'openResumed' | 'adopt' | 'setHome' | 'waiting' | 'hasEngine'>
  updateCrew(change: (crew: CrewRegistry) => CrewRegistry): boolean
}

export type HomeRecycleResult =
  /** `current`: it had a fresh one already. */
  | { id: string; current?: true }
  /** `missing`: the Engine has no such specialist any more. `changed`: something else was done with it elsewhere. */
  | { id: null; missing?: true; changed?: true }

/** What to tell the person, with the Vuzez's name as `name`. */
export function recycleToastKey(result: HomeRecycleResult, otherwise: TextKey = 'vuzez.recycle_failed'): TextKey {
  if (result.id !== null) return result.current ? 'vuzez.opened_current_home' : 'vuzez.recycled_toast'
  if (result.missing) return 'vuzez.saved_profile_missing'
  return result.changed ? 'vuzez.rotate_conflict' : otherwise
}

export const failed: HomeRecycleResult = { id: null }
