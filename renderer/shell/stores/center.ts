/** One thing at a time covers the conversation. Only a sheet of the Vuzez may lie over Customize. */
import { CustomizeOverlayStore, closeCustomize, useCustomizeOverlay } from './customize.ts'
import { closePlace, usePlaceOverlay } from './place.ts'
import { closeRoutines, RoutinesOverlay, useRoutinesOverlay } from './routines.ts'
import { closeVuzezFullView, closeVuzezSheet, useVuzezView, VuzezViewStore } from './vuzezView.ts'

CustomizeOverlayStore.subscribe(({ open }, before) => {
  if (!open || before.open) return
  closeRoutines()
  closePlace()
})

VuzezViewStore.subscribe(({ sheet }, before) => {
  if (!sheet || before.sheet) return
  closeRoutines()
  closePlace()
})

RoutinesOverlay.subscribe(({ open }, before) => {
  if (!open || before.open) return
  closeCustomize({ restoreFocus: false })
  closeVuzezSheet()
  closePlace()
})

export function useCenterCovered(): boolean {
  const covers = [
    usePlaceOverlay(({ place }) => place !== null),
    useCustomizeOverlay(({ open }) => open),
    useRoutinesOverlay(({ open }) => open),
    useVuzezView(({ sheet }) => sheet !== null),
  ]
  return covers.includes(true)
}

/** Back to the conversation. Whoever asks for that sees to the focus. */
export function closeOverlays(): void {
  closeVuzezFullView()
  closePlace()
  closeRoutines({ restoreFocus: false })
  closeCustomize({ restoreFocus: false })
}
