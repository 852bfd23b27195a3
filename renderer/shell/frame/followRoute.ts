/** Does what the window's address says: opens the conversation or the place, and finds the way back from the settings. */
import { createStore, type StoreApi } from 'zustand/vanilla'
import type { Off } from '#core/signal.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { readHash, subscribeHash, writeHash } from '#renderer/foundation/routes/hash.ts'
import { registerSettingsClose } from '#renderer/foundation/routes/navigation.ts'
import { type ConversationPane, type HashRoute, routeHash } from '#renderer/foundation/routes/routes.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { closeOverlays } from '#renderer/shell/stores/center.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { all, COMPOSER_FIELD, focusedElement, giveFocus, hasLayoutBox } from '#renderer/shell/stores/elements.ts'
import { mainRegion } from '#renderer/shell/stores/focus.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'
import { closeRoutines, getRoutinesOverlay, openRoutines } from '#renderer/shell/stores/routines.ts'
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

export function createRouteFollower({ app, host, openPane }: RouteNeeds) {
  const shown = createStore<ShownRoute>(() => ({ route: readShellRoute(), missing: null }))
  const route = () => shown.getState().route
  const person = () => host.getState().state.account.person?.id ?? null
  const beginLookUp = latest()

  let previousKind = route().kind
  /** What had the focus when the settings opened. */
  let invoker: HTMLElement | null = null
  /** The last address that wasn't of the settings, and who was there. */
  let lastPlace: { hash: string; account: string | null } | null = null
  let returning: { account: string | null } | null = null
  let focusFrame = 0
  /** The route that was last acted on: each is obeyed once, so that the person can go elsewhere afterwards. */
  let obeyed: HashRoute | null = null
  /** The address is being emptied, which leads nowhere. */
  let isClearing = false

  // Conversations --------------------------------------------------------------------------------------------------------

  const isListed = (id: string) => {
    const { homeId, conversations } = app.getState()
    return id === homeId || conversations.some((row) => row.id === id)
  }

  function followConversation() {
    const wanted = route()
    if (wanted.kind !== 'conversation' || app.getState().threads === null) return
    const hasCome = shown.getState().missing === wanted.id && isListed(wanted.id)
    if (obeyed === wanted && !hasCome) return
    obeyed = wanted
    if (isListed(wanted.id)) arrive(wanted)
    else void lookUp(wanted)
  }

  /** Lists hold the newest conversations and the open one: an older one shows only when it has been opened. */
  async function lookUp(wanted: ConversationRoute) {
    const isLatest = beginLookUp()
    app.getState().open(wanted.id)
    await app.getState().refresh()
    if (!isLatest() || route() !== wanted) return
    // It stays the open one unless it is gone for sure. Its row may come a moment later.
    if (app.getState().activeId === wanted.id || isListed(wanted.id)) arrive(wanted)
    else shown.setState({ missing: wanted.id })
  }

  function arrive({ id, pane }: ConversationRoute) {
    shown.setState({ missing: null })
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
    if (next.kind === 'settings' && route().kind !== 'settings') invoker = focusedElement()
    shown.setState({ route: next, missing: null })
    pass()
    followConversation()
  }

  function pass() {
    const now = route()
    const before = previousKind
    previousKind = now.kind
    cancelAnimationFrame(focusFrame)
    registerSettingsClose(now.kind === 'settings' ? closeSettings : null)
    if (now.kind === 'settings') return

    const here = { hash: readHash() || '#/', account: person() }
    const isBack = before === 'settings' && lastPlace?.hash === here.hash && lastPlace.account === here.account
    const closed = returning
    returning = null
    lastPlace = here
    if (!isBack && !isClearing) show(now, before === 'conversation' || closed !== null)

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
    if (now.kind === 'home' && leavesConversation && !HOST_CAN.desktop && activeId !== null) startNew()
  }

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
          if (activeId !== before.activeId && getRoutinesOverlay().keep === 0) closeRoutines({ restoreFocus: false })
          followConversation()
        }),
        host.subscribe(() => {
          if (known === person()) return
          known = person()
          pass()
        }),
      ]
      // The address may have changed since the first drawing.
      hearHash()
      return () => {
        for (const end of ends) end()
        beginLookUp()
        cancelAnimationFrame(focusFrame)
        registerSettingsClose(null)
      }
    },
  }
}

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
  heading.tabIndex = -1
  giveFocus(heading)
}
