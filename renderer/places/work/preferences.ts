/** How somebody looks at all work. */
import { useMemo, useSyncExternalStore } from 'react'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { changePrefList, followPref, readPref, readPrefList } from '#renderer/foundation/kept/prefs.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { isWorkerEnvironment, isWorkerSort, isWorkerStatusFilter } from '#renderer/foundation/state/workers/boards.ts'

/**
 * These guards are handed to `usePref` with a fallback, and narrow the kept text to the values the
 * page can handle.
 */
const isGrouping = (text: string): text is 'grouped' | 'flat' => text === 'grouped' || text === 'flat'
const isFlag = (text: string): text is 'true' | 'false' => text === 'true' || text === 'false'

/**
 * A flag is kept as the text 'true' or 'false', and `first` is the fallback. The toggle takes no
 * argument: it writes the opposite of the text seen in this render.
 */
function useFlag(key: PrefKey, first: boolean) {
  const [text, choose] = usePref(key, isFlag, first ? 'true' : 'false')
  return [text === 'true', () => choose(text === 'true' ? 'false' : 'true')] as const
}

function useIds(key: PrefKey) {
  // The snapshot is the raw text, not the Set made from it. React compares snapshots by identity,
  // and a Set built anew on each read would look like an endless change.
  const text = useSyncExternalStore(
    useMemo(() => (heard: () => void) => followPref(key, heard), [key]),
    () => readPref(key),
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has other ids
  const ids = useMemo(() => new Set(readPrefList(key)), [key, text])
  // Works on the list as it is kept at the time of the call, not on the Set of this render, so two
  // quick toggles both count. A new id goes in front: b added to [a] gives [b, a].
  const toggle = (id: string) =>
    changePrefList(key, (kept) => (kept.includes(id) ? kept.filter((one) => one !== id) : [id, ...kept]))
  return [ids as ReadonlySet<string>, toggle] as const
}

export type WorkPreferences = ReturnType<typeof useWorkPreferences>

/**
 * Gathers the kept choices and their setters into one object. Each is stored under its own key, so
 * changing one leaves the others as they are.
 */
export function useWorkPreferences() {
  const [sort, setSort] = usePref('work-sort', isWorkerSort, 'attention')
  const [status, setStatus] = usePref('work-status', isWorkerStatusFilter, 'all')
  const [environment, setEnvironment] = usePref('work-environment', isWorkerEnvironment, 'all')
  const [grouping, setGrouping] = usePref('work-grouping', isGrouping, 'grouped')
  const [pinned, togglePin] = useIds('work-pinned')
  const [collapsed, toggleGroup] = useIds('work-collapsed')
  const [isolates, toggleIsolation] = useFlag('work-worktree-isolation', true)
  const [coordinates, toggleCoordinator] = useFlag('work-coordinator', false)
  return {
    ...{ sort, setSort, status, setStatus, environment, setEnvironment, grouping, setGrouping },
    ...{ pinned, togglePin, collapsed, toggleGroup, isolates, toggleIsolation, coordinates, toggleCoordinator },
  }
}
