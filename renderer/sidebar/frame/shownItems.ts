/** Which items the person keeps in the navigation. All windows agree on them. */
import { useSyncExternalStore } from 'react'
import { followPref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { parseJson } from '#core/records/open.ts'

/** They always stand in this order. */
export const SIDEBAR_ITEMS = [
  'projects',
  'plugins',
  'routines',
  'customize',
  'pulls',
  'artifacts',
  'environments',
  'work',
] as const
export type SidebarItemId = (typeof SIDEBAR_ITEMS)[number]

/**
 * Stands in only when neither preference holds a list; an empty list is kept as it is.
 */
export const DEFAULT_SIDEBAR_ITEMS: readonly SidebarItemId[] = ['projects', 'plugins']

/**
 * Filters the known ids and not the stored ones, which restores the order and drops repeated and
 * unknown ids. Null, for anything but a list, lets the caller try the next source.
 */
function parseItems(text: string | null): readonly SidebarItemId[] | null {
  const stored = parseJson(text)
  return Array.isArray(stored) ? SIDEBAR_ITEMS.filter((id) => stored.includes(id)) : null
}

/**
 * React compares snapshots by identity, so a new array on each read would make it render over and
 * over. Both texts are kept, as either can change the result.
 */
let last = { text: null as string | null, older: null as string | null, ids: DEFAULT_SIDEBAR_ITEMS }

/** The same array as long as nothing was changed. */
export function readSidebarItems(): readonly SidebarItemId[] {
  const text = readPref('sidebar-items-v3')
  const older = readPref('sidebar-items-v2')
  if (text !== last.text || older !== last.older) {
    last = { text, older, ids: parseItems(text) ?? parseItems(older) ?? DEFAULT_SIDEBAR_ITEMS }
  }
  return last.ids
}

export function setSidebarItemShown(id: SidebarItemId, shown: boolean): void {
  const before = readSidebarItems()
  // With pulls and work stored, switching projects on gives projects, pulls, work: only the given
  // id takes the new value.
  const after = SIDEBAR_ITEMS.filter((one) => (one === id ? shown : before.includes(one)))
  // Only the newer key is written, and from then on its list goes before the older one.
  writePref('sidebar-items-v3', JSON.stringify(after))
}

const follow = (heard: () => void) => followPref('sidebar-items-v3', heard)

export const useSidebarItems = (): readonly SidebarItemId[] => useSyncExternalStore(follow, readSidebarItems)
