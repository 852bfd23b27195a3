/** Does what the window's address says: opens the conversation or the place, and finds the way back from the settings. */
import { createStore, type StoreApi } from 'zustand/vanilla'
import type { Off } from '#core/signal.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { readHash, subscribeHash, writeHash } from '#renderer/foundation/routes/hash.ts'
import { registerSettingsClose } from '#renderer/foundation/routes/navigation.ts'
import { type ConversationPane, type HashRoute, routeHash } from '#renderer/foundation/routes/routes.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { closeOverlays } from '#renderer/shell/stores/center.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { all, COMPOSER_FIELD, focusedElement, giveFocus, hasLayoutBox } from '#renderer/shell/stores/elements.ts'
import { focusOrigin, mainRegion } from '#renderer/shell/stores/focus.ts'
import { LinkStore } from '#renderer/shell/stores/link.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'
import { closeRoutines, openRoutines } from '#renderer/shell/stores/routines.ts'
import { createLookUp } from './lookUp.ts'
import { readShellRoute } from './shellRoute.ts'

interface RouteNeeds {
  app: StoreApi<AppState>
  host: StoreApi<HostView>
  openPane(pane: ConversationPane): void
}

export interface ShownRoute {
  route: HashRoute
  /** The conversation that the route names, once it is certain that there is none. */
  missing: string | null
}

type ConversationRoute = Extract<HashRoute, { kind: 'conversation' }>

/**
 * The address decides the route. The app and host stores are watched because a conversation that
 * can't open yet may be listed or found after either changes.
 */
export function createRouteFollower({ app, host, openPane }: RouteNeeds) {
  const shown = createStore<ShownRoute>(() => ({ route: readShellRoute(), missing: null }))
  const route = () => shown.getState().route
  const person = () => host.getState().state.account.person?.id ?? null
  const lookUp = createLookUp({ app, host, onMissing: (missing) => set({ missing }) })

  // The kind that the last pass saw. It starts with the first route, so settings that were there
  // from the start don't look as if one had come from elsewhere.
  let previousKind = route().kind
  /** What had the focus when the settings opened. */
  let invoker: HTMLElement | null = null
  /** The last address that wasn't of the settings, and who was there. */
  let lastPlace: { hash: string; account: string | null } | null = null
  // Set by closeSettings just before it writes the address, and taken by the next pass, which
  // tells a closing from any other way out of the settings.
  let returning: { account: string | null } | null = null
  let focusFrame = 0
  /** The route whose conversation has opened: each is obeyed once, so that the person can go elsewhere afterwards. */
  let obeyed: HashRoute | null = null
  /** The address is being emptied, which leads nowhere. */
  let isClearing = false

  // The search ends before the new state is set, so that a late answer about the former
  // conversation can't mark this route as missing.
  function set(next: Partial<ShownRoute>) {
    lookUp.stop()
    shown.setState(next)
    const { route, missing } = shown.getState()
    LinkStore.setState({ isWrong: route.kind === 'unknown' || missing !== null })
  }

  // Conversations --------------------------------------------------------------------------------------------------------

  const isListed = (id: string) => {
    const { homeId, conversations } = app.getState()
    return id === homeId || conversations.some((row) => row.id === id)
  }

  // Runs again after each change of the address or of either store. The comparison is by route
  // object, not by id.
  function followConversation() {
    const wanted = route()
    if (wanted.kind !== 'conversation' || obeyed === wanted) return
    const { threads, activeId } = app.getState()
    // Without lists nothing is opened, not even the home conversation: seek shows the wanted one
    // as sought until they are there. An open conversation needs no row, as one from the archive
    // has none.
    if (threads !== null && (activeId === wanted.id || isListed(wanted.id))) arrive(wanted)
    else if (shown.getState().missing === null) lookUp.seek(wanted.id)
  }

  function arrive(wanted: ConversationRoute) {
    const { id, pane } = wanted
    // Noted before open is called, since a change of the app store leads straight back into
    // followConversation. If the search has opened the conversation already, the set below is what
    // ends its loop.
    obeyed = wanted
    set({ missing: null })
    if (app.getState().activeId !== id) app.getState().open(id)
    if (pane) openPane(pane)
    // On the desktop the address doesn't follow the open conversation. Emptied, the same link works again.
    if (!HOST_CAN.desktop) return
    isClearing = true
    writeHash('#/', true)
    isClearing = false
  }

  // Everything else ------------------------------------------------------------------------------------------------------

  function hearHash() {
    const next = readShellRoute()
    // Taken before the new route is drawn, and only on the way in: going from one settings page to
    // another keeps the first invoker.
    if (next.kind === 'settings' && route().kind !== 'settings') invoker = focusOrigin()
    set({ route: next, missing: null })
    // What covers the conversation is closed first, and only then are it and its pane opened.
    pass()
    followConversation()
  }

  function pass() {
    const now = route()
    const before = previousKind
    previousKind = now.kind
    // An empty address and '#/' count as the same place.
    const here = { hash: readHash() || '#/', account: person() }
    if (isClearing) {
      lastPlace = here
      return
    }
    cancelAnimationFrame(focusFrame)
    registerSettingsClose(now.kind === 'settings' ? closeSettings : null)
    // The last place stays untouched here, with the account of that time, for closeSettings to
    // compare.
    if (now.kind === 'settings') return

    // From '#/customize/skills' to the settings and back with the same account, nothing is shown
    // anew. With another account the place is opened again.
    const isBack = before === 'settings' && lastPlace?.hash === here.hash && lastPlace.account === here.account
    const closed = returning
    returning = null
    lastPlace = here
    if (!isBack) show(now, before === 'conversation' || closed !== null)

    // Without a closing, the left side is undefined, which differs even from the null of nobody
    // signed in, so ordinary navigation leaves the focus alone.
    if (!isBack && closed?.account !== here.account) return
    const origin = isBack ? invoker : null
    invoker = null
    focusFrame = requestAnimationFrame(() => focusAfterSettings(origin))
  }

  function show(now: HashRoute, leavesConversation: boolean) {
    if (now.kind === 'place') openPlace(now.place)
    else if (now.kind === 'routines') openRoutines()
    else if (now.kind === 'customize') openCustomize(now.page)
    else if (now.kind === 'conversation' || now.kind === 'home') closeOverlays()
    const { activeId, startNew } = app.getState()
    // On the desktop '#/' is also the address while a conversation is open, so it can't mean a new
    // one there.
    if (now.kind === 'home' && leavesConversation && !HOST_CAN.desktop && activeId !== null) startNew()
  }

  // Leads to the last place if the account is still the same, and home if it isn't. Without a last
  // place it leads to the open conversation, or home if there is none.
  function closeSettings() {
    const { activeId } = app.getState()
    const account = person()
    const start: HashRoute = activeId === null ? { kind: 'home' } : { kind: 'conversation', id: activeId, pane: null }
    const other = routeHash(lastPlace ? { kind: 'home' } : start)
    returning = { account }
    writeHash(lastPlace?.account === account ? lastPlace.hash : other, true)
  }

  return {
    shown,
    closeSettings,
    start(): Off {
      let known = person()
      const ends = [
        subscribeHash(hearHash),
        app.subscribe(({ activeId }, before) => {
          if (activeId !== before.activeId) closeRoutines({ restoreFocus: false })
          followConversation()
        }),
        host.subscribe(({ state }, before) => {
          if (known !== person()) {
            known = person()
            // The address is the same, but the place now belongs to somebody else. Within the
            // settings pass returns early, so that the old account stays noted and closing leads
            // home.
            pass()
          }
          // Another folder has been opened from the page about a wrong link: that shows now.
          if (LinkStore.getState().isWrong && state.workspace !== before.state.workspace) writeHash('#/', true)
          followConversation()
        }),
      ]
      // The address may have changed since the first drawing.
      hearHash()
      return () => {
        for (const end of ends) end()
        lookUp.stop()
        LinkStore.setState({ isWrong: false })
        cancelAnimationFrame(focusFrame)
        registerSettingsClose(null)
      }
    },
  }
}

/**
 * Tries the origin first, then leaves any focus that exists. The composer comes next, unless
 * something claims the center, and a heading last.
 */
function focusAfterSettings(origin: HTMLElement | null) {
  if (hasLayoutBox(origin)) return void giveFocus(origin)
  if (focusedElement()) return
  const [claim] = all('[data-vuzez-center]')
  const [field] = all(`[data-conversation] ${COMPOSER_FIELD}`)
  if (!claim && field instanceof HTMLTextAreaElement && hasLayoutBox(field) && giveFocus(field)) {
    return field.setSelectionRange(field.value.length, field.value.length)
  }
  const heading = (mainRegion() ?? claim)?.querySelector<HTMLElement>('h1, h2')
  if (!heading) return
  // This lets a script focus the heading without making it a stop for Tab.
  heading.tabIndex = -1
  giveFocus(heading)
}
