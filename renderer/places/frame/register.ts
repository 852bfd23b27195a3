/*
 * Puts the router and the check for existing places into their slots, as a side effect of being
 * imported.
 */
import { fill } from '#renderer/foundation/slots.ts'
import * as foundation from '#renderer/foundation/slots.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { PlaceRouter } from './PlaceRouter.tsx'
import { hasPlace } from './places.ts'

fill(PlacesSlot, PlaceRouter)
fill(foundation.hasPlace, hasPlace)
