import type { ReactNode } from 'react'
import { usePlaceOverlay } from '#renderer/shell/stores/place.ts'
import { PlaceFrame } from './PlaceFrame.tsx'
import { places } from './places.ts'

/** The place that is open, in the middle of the window. */
export function PlaceRouter(): ReactNode {
  const place = usePlaceOverlay(({ place }) => place)
  const Page = place && places[place.kind]
  if (!Page) return null
  return (
    <PlaceFrame key={place.kind} place={place}>
      <Page />
    </PlaceFrame>
  )
}
