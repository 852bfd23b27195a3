/** Short lists of conversations that outlive a reload, the latest first. */
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { changePrefList, followPref, readPrefList } from '#renderer/foundation/kept/prefs.ts'

const createList = (key: PrefKey) => ({
  read: () => readPrefList(key),
  follow: (heard: () => void) => followPref(key, heard),
  add(...ids: string[]) {
    if (ids.length > 0) changePrefList(key, (old) => [...new Set([...ids, ...old])])
  },
  drop(isOver: (id: string) => boolean) {
    if (readPrefList(key).some(isOver)) changePrefList(key, (old) => old.filter((id) => !isOver(id)))
  },
})

/**
 * Those that the person has just taken out of the archive, or from among the pinned ones. Many may be newer, and nothing
 * else leads to them: so the last of them stay listed, as pinned ones do.
 */
export const returnedSessions = createList('sessions.returned')

/**
 * Those that a window showed until it turned out that there are none. What was written for them meanwhile lies where
 * nobody looks: whoever shows a place for it takes it from there.
 */
export const missingSessions = createList('sessions.missing')
