/**
 * Conversations that the person has just taken out of the archive, or from among the pinned ones. Many may be newer, and
 * nothing else leads to them: so the last of them stay listed, as pinned ones do.
 */
import { changePrefList, followPref, readPrefList } from '#renderer/foundation/kept/prefs.ts'

const key = 'workspace-view.returned'
const atMost = 12

export const readReturned = (): string[] => readPrefList(key)
export const followReturned = (heard: () => void) => followPref(key, heard)

export function keepReturned(ids: readonly string[]): void {
  if (ids.length === 0) return
  changePrefList(key, (old) => [...new Set([...ids, ...old])].slice(0, atMost))
}

export function forgetReturned(isGone: (id: string) => boolean): void {
  if (readReturned().some(isGone)) changePrefList(key, (old) => old.filter((id) => !isGone(id)))
}
