/** Going from place to place in the main window. */
import { readHash, writeHash } from './hash.ts'
import { formatRoute, type HashRoute, parseRoute, type SettingsRoute } from './routes.ts'
import { isSettingsPage, settingsAlias } from './settingsPages.ts'

export const currentRoute = (): HashRoute => parseRoute(readHash())

export function navigateTo(route: HashRoute, replace = false): void {
  const hash = formatRoute(route)
  if (hash !== readHash()) writeHash(hash, replace)
}

/** Leaves the hash alone when it leads to the same place in other words. */
export function syncRoute(route: HashRoute, replace = false): void {
  if (typeof window !== 'undefined' && formatRoute(currentRoute()) !== formatRoute(route)) navigateTo(route, replace)
}

/** For what lies over the page and has closed: the hash must not go on naming it. */
export function leaveDisallowedPlace(kind: HashRoute['kind'], isStillOpen: () => boolean): void {
  if (typeof window === 'undefined') return
  queueMicrotask(() => {
    if (!isStillOpen() && currentRoute().kind === kind) navigateTo({ kind: 'home' })
  })
}

export type SettingsTarget =
  string | (Pick<SettingsRoute, 'row' | 'project' | 'organization'> & { page: NonNullable<SettingsRoute['page']> })

/** A page, an older name of one, or a page with what to show of it; what leads nowhere opens the settings as such. */
export function openSettings(target?: SettingsTarget): void {
  navigateTo({ kind: 'settings', ...settingsTarget(target) })
}

function settingsTarget(target: SettingsTarget | undefined): Omit<SettingsRoute, 'kind'> {
  if (target === undefined) return { page: null }
  if (typeof target === 'string') return settingsAlias(target) ?? { page: isSettingsPage(target) ? target : null }
  const { page, row, project, organization } = target
  return { page, ...(row && { row }), ...(project && { project }), ...(organization && { organization }) }
}

let closer: (() => void) | null = null

/** There is one way to close the settings; the last one given counts. */
export function registerSettingsClose(close: (() => void) | null): void {
  closer = close
}

export function closeSettings(): void {
  if (closer) closer()
  else navigateTo({ kind: 'home' })
}

/** A command waits in a new terminal: the main window shows it. */
export const SHOW_TERMINAL_EVENT = 'ridavuz:show-terminal'
