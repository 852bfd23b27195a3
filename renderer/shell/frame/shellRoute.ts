/** What the window's address asks for, and what the window is called there. */
import { isPaneAvailable, isPlaceAvailable } from '#renderer/foundation/page/host.ts'
import { readHash } from '#renderer/foundation/routes/hash.ts'
import { currentRoute, navigateTo } from '#renderer/foundation/routes/navigation.ts'
import type { HashRoute } from '#renderer/foundation/routes/routes.ts'
import { isOrganizationPage } from '#renderer/foundation/routes/settingsPages.ts'
import { hasCustomizePage, isFilled } from '#renderer/foundation/slots.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CustomizeSlot, PlacesSlot, RightPanelSlot, RoutinesSlot, SettingsSlot } from '#renderer/shell/slots.ts'

/**
 * Two things can be missing: the slot that shows the page, and the host's or layout's leave for
 * that place, pane or page. For a settings page or routines, the slot alone decides.
 */
function isAvailable(route: HashRoute): boolean {
  switch (route.kind) {
    case 'place':
      return isFilled(PlacesSlot) && isPlaceAvailable(route.place.kind)
    case 'conversation':
      // A conversation without a pane needs no slot. '#/c/a/terminal' needs the right panel filled
      // and the terminal available, else the whole address is unknown, conversation included.
      return route.pane === null || (isFilled(RightPanelSlot) && isPaneAvailable(route.pane))
    case 'routines':
      return isFilled(RoutinesSlot)
    case 'customize':
      return isFilled(CustomizeSlot) && (route.page === null || hasCustomizePage(route.page))
    case 'settings':
      return isFilled(SettingsSlot)
    default:
      // Home, an invite and an address that is already unknown need no slot.
      return true
  }
}

/** What this window can't show is unknown to it. */
export function readShellRoute(): HashRoute {
  const route = currentRoute()
  // The path is the address less its '#': '#/work' becomes '/work'.
  return isAvailable(route) ? route : { kind: 'unknown', path: readHash().slice(1) }
}

/** To this conversation, or where there is none to the page on which they begin. */
export const goHome = (id: string | null): void =>
  navigateTo(id === null ? { kind: 'home' } : { kind: 'conversation', id, pane: null }, true)

/**
 * `conversation` is the title to show; with null, the title that `conversationTitle` has for no
 * conversation stands in.
 */
export function routeTitle(route: HashRoute, conversation: string | null): string {
  switch (route.kind) {
    case 'home':
      return translate('transcript.label')
    case 'conversation': {
      const title = conversation ?? conversationTitle(null)
      if (route.pane === null) return title
      // The overview has a text key of its own, other panes share a prefix: 'terminal' reads
      // 'pane.terminal'.
      return `${title} · ${translate(route.pane === 'overview' ? 'overview.title' : `pane.${route.pane}`)}`
    }
    case 'place':
      // A project is titled by the plural key 'projects.title'; 'work' simply gives 'work.title'.
      return translate(route.place.kind === 'project' ? 'projects.title' : `${route.place.kind}.title`)
    case 'routines':
      return translate('nav.routines')
    case 'customize':
      return translate(route.page ? `customize.${route.page}` : 'nav.customize')
    case 'settings':
      if (route.page === null) return translate('settings.title')
      return translate(isOrganizationPage(route.page) ? `org.page.${route.page}` : `settings.page.${route.page}`)
    case 'invite':
      return translate('invite.unnamed')
    case 'unknown':
      return translate('web.not_found')
  }
}
