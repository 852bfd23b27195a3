/** The conversations that the person has pinned, the latest first. All windows agree on them. */
import { useSyncExternalStore } from 'react'
import { changePrefList, followPref, readPref, readPrefList } from '#renderer/foundation/kept/prefs.ts'
import { distinctTexts } from '#renderer/foundation/state/list/order.ts'

let last: { text: string | null; ids: ReadonlySet<string> } = { text: null, ids: new Set() }

/** The same set as long as nothing was changed. */
export function readPinned(): ReadonlySet<string> {
  const text = readPref('sessions.pinned')
  if (text !== last.text) last = { text, ids: new Set(distinctTexts(readPrefList('sessions.pinned'))) }
  return last.ids
}

export const followPinned = (heard: () => void) => followPref('sessions.pinned', heard)

export const usePinnedSessions = (): ReadonlySet<string> => useSyncExternalStore(followPinned, readPinned)
export const isSessionPinned = (id: string): boolean => readPinned().has(id)

/** Those that are pinned already keep their place. */
export function setSessionsPinned(ids: readonly string[], pinned: boolean): void {
  if (ids.length === 0) return
  changePrefList('sessions.pinned', (old) =>
    pinned
      ? distinctTexts([...ids.filter((id) => !old.includes(id)), ...old])
      : distinctTexts(old).filter((id) => !ids.includes(id)),
  )
}

/** Answers whether it is pinned now. */
export function togglePinnedSession(id: string): boolean {
  const pinned = !isSessionPinned(id)
  setSessionsPinned([id], pinned)
  return pinned
}
