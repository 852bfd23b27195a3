/*
 * Splits the place at its first colon and takes the one step that fits its kind. Settings go
 * through the route parser and return early; the other kinds are checked first, then close the
 * settings if they are open, and only then open their target.
 */
import { markFinishedSeen } from '#renderer/foundation/notices/desktop.ts'
import { closeSettings, currentRoute, navigateTo } from '#renderer/foundation/routes/navigation.ts'
import { type CustomizePage, parseRoute } from '#renderer/foundation/routes/routes.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'
import { openRoutines } from '#renderer/shell/stores/routines.ts'

const customizePages: readonly string[] = [
  'plugins',
  'connectors',
  'skills',
  'hooks',
  'models',
] satisfies CustomizePage[]

/** Where a click on a notice leads: a kind, ":" and the rest. What this window can't show does nothing. */
export function openNoticePlace(place: string, reveal: (id: string) => void): void {
  const at = place.indexOf(':')
  const [kind, rest] = [place.slice(0, at), place.slice(at + 1)]
  if (at < 0 || rest === '') return
  if (kind === 'settings') {
    const route = parseRoute(`#/settings/${rest}`)
    // 'settings:nowhere' doesn't parse as a settings route and is dropped; a route without a page
    // goes to 'general'.
    if (route.kind === 'settings') navigateTo(route.page === null ? { ...route, page: 'general' } : route)
    return
  }
  const isConversation = kind === 'conversation'
  const isPlace = kind === 'place' && rest === 'environments'
  const isRoutines = kind === 'place' && rest === 'automations'
  const isRepository = kind === 'repository'
  const isPage = kind === 'customize' && customizePages.includes(rest)
  // Has to come before the settings are closed, or an unknown place would still shut them.
  if (!isConversation && !isPlace && !isRoutines && !isRepository && !isPage) return
  // They would lie over what the person wants to see.
  if (currentRoute().kind === 'settings') closeSettings()
  if (isPlace) openPlace({ kind: 'environments' })
  if (isRoutines) openRoutines('routines')
  if (isRepository) openRoutines('repository', rest)
  if (isPage) openCustomize(rest as CustomizePage)
  if (!isConversation) return
  // Its finished mark is cleared before the conversation is shown.
  markFinishedSeen(rest)
  reveal(rest)
}
