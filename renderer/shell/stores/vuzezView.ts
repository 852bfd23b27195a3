/** The Vuzez's own views: its profile beside the conversation, its full view, and the sheets in the centre. */
import { createStore } from 'zustand/vanilla'
import type { Off } from '#core/signal.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { FullViewSlot, SideViewSlot, VuzezSheetSlot } from '#renderer/shell/slots.ts'
import { focusedElement } from './elements.ts'
import { change, hookOf } from './hook.ts'

export interface VuzezViewState {
  about: boolean
  /** The profile is that of whoever is at home in the open conversation, and not the Vuzez's own. */
  ofHome: boolean
  full: boolean
  sheet: 'soul' | 'memory' | null
  renaming: boolean
}

export const VuzezViewStore = createStore<VuzezViewState>(() => ({
  about: false,
  ofHome: false,
  full: false,
  sheet: null,
  renaming: false,
}))

export const useVuzezView = hookOf(VuzezViewStore)
export const vuzezViewState = VuzezViewStore.getState

const set = (patch: Partial<VuzezViewState>) => change(VuzezViewStore, patch)

const openAbout = (ofHome: boolean) => set({ about: isFilled(SideViewSlot), ofHome, renaming: false })
export const openVuzezAbout = (): void => openAbout(false)
export const openHomeAbout = (): void => openAbout(true)
export const closeVuzezAbout = (): void => set({ about: false })
export const setVuzezRenaming = (renaming: boolean): void => set({ renaming })
export const openVuzezSheet = (sheet: 'soul' | 'memory'): void =>
  set({ sheet: isFilled(VuzezSheetSlot) ? sheet : null })
export const closeVuzezSheet = (): void => set({ sheet: null })

/** A page on which the full view makes no sense yet: it shows what to do first, and says why. */
export interface FullViewTarget {
  focus(): void
  explain(): void
}

let target: FullViewTarget | null = null
let origin: HTMLElement | null = null
/** What had the focus when the full view opened: what it covers loses it before the view is there. */
export const fullViewOrigin = (): HTMLElement | null => origin

/** The full view had the focus when it closed, and nobody was there to take it. */
let isFocusPending = false

export function toggleVuzezFullView(): void {
  if (vuzezViewState().full) closeVuzezFullView()
  else if (target) {
    target.focus()
    target?.explain()
  } else {
    origin = focusedElement()
    set({ full: isFilled(FullViewSlot) })
  }
}

export function closeVuzezFullView(): void {
  if (!vuzezViewState().full) return
  const hadFocus = !!focusedElement()?.closest('[data-vuzez-full]')
  if (hadFocus) target?.focus()
  set({ full: false })
  isFocusPending = hadFocus && !target
}

export function registerVuzezFullView(given: FullViewTarget): Off {
  target = given
  if (vuzezViewState().full) closeVuzezFullView()
  else if (isFocusPending && !focusedElement()) given.focus()
  isFocusPending = false
  return () => {
    if (target === given) target = null
  }
}
