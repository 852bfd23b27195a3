/** Whether Customize covers the centre, and on which page. The window's address follows it. */
import { createStore } from 'zustand/vanilla'
import { currentRoute, leaveDisallowedPlace, syncRoute } from '#renderer/foundation/routes/navigation.ts'
import type { CustomizePage } from '#renderer/foundation/routes/routes.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { focusOrigin, restoreSidebarFocus } from './focus.ts'
import { change, hookOf } from './hook.ts'
import { closeVuzezFullView, closeVuzezSheet } from './vuzezView.ts'

/** What a page is to begin with. */
export type CustomizeIntent = { kind: 'new_vuzez' } | { kind: 'edit_vuzez'; id: string }

export interface CustomizeOverlayState {
  open: boolean
  /** It stays when Customize closes. */
  page: CustomizePage
  /** Whose things the pages show; null for the person's own. */
  scopeAccountId: string | null
  /**
   * Set for one opening; closing or moving to another page drops it.
   */
  intent: CustomizeIntent | null
}

export const CustomizeOverlayStore = createStore<CustomizeOverlayState>(() => ({
  open: false,
  page: 'models',
  scopeAccountId: null,
  intent: null,
}))

export const useCustomizeOverlay = hookOf(CustomizeOverlayStore)

const { getState: now, setState: set } = CustomizeOverlayStore
/**
 * What had the focus before Customize opened. It lives outside the store, so changing it notifies
 * no subscriber.
 */
let origin: HTMLElement | null = null

export const isPluginsGroupPage = (page: CustomizePage): boolean =>
  ['plugins', 'connectors', 'skills', 'hooks'].includes(page)

/**
 * Every way in passes through here: the address is synced first, then what could lie over
 * Customize is closed, and the store is written last.
 */
function show(next: Omit<CustomizeOverlayState, 'open'>, replace = false) {
  if (!isFilled(CustomizeSlot)) return
  const route = currentRoute()
  // An address that names Customize without a page is replaced by the one with its page.
  syncRoute({ kind: 'customize', page: next.page }, replace || (route.kind === 'customize' && route.page === null))
  closeVuzezFullView()
  closeVuzezSheet()
  const { open, page, scopeAccountId } = now()
  // Nothing would change, so subscribers aren't notified. An intent always goes through, even on
  // the same page.
  if (open && page === next.page && scopeAccountId === next.scopeAccountId && !next.intent) return
  // Only on the way from closed to open; later the focus may lie inside Customize itself. It must
  // also precede `set`, whose subscribers run at once.
  if (!open) origin = focusOrigin()
  set({ ...next, open: true })
}

export function openCustomize(wanted?: CustomizePage | null, intent: CustomizeIntent | null = null): void {
  const { open, page, scopeAccountId } = now()
  // Open on 'models' for account 'a', asking for 'models' or for no page keeps 'a'; asking for
  // 'skills' goes back to null, the person's own.
  const stays = open && (wanted ?? page) === page && !intent
  show({ page: wanted ?? page, scopeAccountId: stays ? scopeAccountId : null, intent })
}

/** From one page to another, for the same account. */
export const showCustomizePage = (page: CustomizePage, replace = false): void =>
  show({ page, scopeAccountId: now().scopeAccountId, intent: null }, replace)

export const startNewVuzez = (): void => openCustomize('ossels', { kind: 'new_vuzez' })

export const setCustomizeScopeAccount = (scopeAccountId: string | null): void =>
  change(CustomizeOverlayStore, { scopeAccountId })

export const clearCustomizeIntent = (): void => set({ intent: null })

/**
 * Does nothing when already closed, so other overlays can call it freely. Those that take its
 * place pass `restoreFocus: false` to keep the focus from being pulled to the sidebar.
 */
export function closeCustomize({ restoreFocus = true } = {}): void {
  const { open, page } = now()
  if (!open) return
  set({ open: false, scopeAccountId: null, intent: null })
  // The name is the second choice, for when `origin` can't take the focus: 'skills' leads to the
  // 'plugins' entry, 'models' to 'customize'.
  if (restoreFocus) restoreSidebarFocus(origin, isPluginsGroupPage(page) ? 'plugins' : 'customize')
  origin = null
  leaveDisallowedPlace('customize', () => now().open)
}
