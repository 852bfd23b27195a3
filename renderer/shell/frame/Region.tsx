/*
 * Wraps a part of the window in an error boundary whose reset key is built from the stores that
 * say where the person is.
 */
import type { ReactNode } from 'react'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { RenderErrorBoundary, type RenderErrorBoundaryProps } from '#renderer/kit/errors/RenderErrorBoundary.tsx'
import { useCustomizeOverlay } from '#renderer/shell/stores/customize.ts'
import { placeHash, usePlaceOverlay } from '#renderer/shell/stores/place.ts'
import { useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { useVuzezView } from '#renderer/shell/stores/vuzezView.ts'

/** A part of the window that fails by itself, and tries again when the person goes somewhere else. */
export function Region(props: Omit<RenderErrorBoundaryProps, 'compact' | 'resetKey'>): ReactNode {
  // Joined to one string, so it compares by value and not by array identity; null becomes an empty
  // piece. Conversation a1 with no place and both overlays closed begins "a1,,false,false".
  const resetKey = [
    useApp(({ activeId }) => activeId),
    usePlaceOverlay(({ place }) => place && placeHash(place)),
    useCustomizeOverlay(({ open }) => open),
    useRoutinesOverlay(({ open }) => open),
    useVuzezView(({ sheet, about }) => `${sheet} ${about}`),
  ].join()
  return <RenderErrorBoundary {...props} compact resetKey={resetKey} />
}
