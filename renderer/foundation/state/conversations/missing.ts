/**
 * Conversations that a window showed until it turned out that there are none. What was written for them meanwhile lies
 * where nobody looks: whoever shows a place for it takes it from there.
 */
import { changePrefList, followPref, readPrefList } from '#renderer/foundation/kept/prefs.ts'

const key = 'workspace-view.missing'
const atMost = 12

export const readMissing = (): string[] => readPrefList(key)
export const followMissing = (heard: () => void) => followPref(key, heard)

export const keepMissing = (id: string): void =>
  changePrefList(key, (old) => [id, ...old.filter((one) => one !== id)].slice(0, atMost))

export function forgetMissing(id: string): void {
  if (readMissing().includes(id)) changePrefList(key, (old) => old.filter((one) => one !== id))
}
