/** The place that covers the centre: projects, artifacts, pull requests and their like. */
import { createStore } from 'zustand/vanilla'
import { isPlaceAvailable } from '#renderer/foundation/page/host.ts'
import { personWaits } from '#renderer/foundation/page/personWaits.ts'
import { leaveDisallowedPlace, syncRoute } from '#renderer/foundation/routes/navigation.ts'
import { type PlaceRoute, routeHash } from '#renderer/foundation/routes/routes.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { closeCustomize } from './customize.ts'
import { focusOrigin } from './focus.ts'
import { hookOf } from './hook.ts'
import { closeRoutines } from './routines.ts'
import { closeVuzezFullView, closeVuzezSheet } from './vuzezView.ts'

interface PlaceOverlay {
  place: PlaceRoute | null
  /** The dialog for a new project lies over it. */
  creating: boolean
}

export const PlaceOverlayStore = createStore<PlaceOverlay>(() => ({ place: null, creating: false }))

export const usePlaceOverlay = hookOf(PlaceOverlayStore)

const current = () => PlaceOverlayStore.getState().place
let origin: HTMLElement | null = null

/** What had the focus when the first place opened. */
export const placeFocusOrigin = (): HTMLElement | null => origin

let stillWaits = () => true
/** It may have to be fetched first, and the person have gone on by then. */
export const isPlaceAwaited = (): boolean => stillWaits()

export const placeHash = (place: PlaceRoute): string => routeHash({ kind: 'place', place })

export function openPlace(place: PlaceRoute): void {
  if (!isFilled(PlacesSlot) || !isPlaceAvailable(place.kind)) return
  syncRoute({ kind: 'place', place })
  closeVuzezFullView()
  closeCustomize()
  closeRoutines()
  closeVuzezSheet()
  const before = current()
  if (before && placeHash(before) === placeHash(place)) return
  if (!before) origin = focusOrigin()
  stillWaits = personWaits()
  PlaceOverlayStore.setState({ place })
}

export const setPlaceCreating = (creating: boolean): void => PlaceOverlayStore.setState({ creating })

export function closePlace(): void {
  if (!current()) return
  PlaceOverlayStore.setState({ place: null, creating: false })
  leaveDisallowedPlace('place', () => current() !== null)
}
