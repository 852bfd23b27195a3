import { type ComponentType, type ReactNode, useEffect, useState } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { type PaletteOverlayState, usePaletteOverlay } from '#renderer/shell/stores/palette.ts'

type Name = 'palette' | 'switcher' | 'shortcuts'

/**
 * What the keyboard opens over the window. Its code comes while the window rests, so that it opens at once; it is drawn from
 * the first opening on.
 */
export function overlayPart(name: Name, fetchPart: () => Promise<ComponentType>) {
  const Part = lazyPart(fetchPart)
  const isOpen = (state: PaletteOverlayState) => state[name]
  return () => <WhenOpened isOpen={isOpen} Part={Part} />
}

interface WhenOpenedProps {
  isOpen(state: PaletteOverlayState): boolean
  Part: ComponentType & { load(): Promise<void> }
}

function WhenOpened({ isOpen, Part }: WhenOpenedProps): ReactNode {
  const open = usePaletteOverlay(isOpen)
  const [wasOpen, noteOpen] = useState(open)
  if (open && !wasOpen) noteOpen(true)
  useEffect(() => {
    // Whoever opens it asks again, and hears then why it didn't come.
    const waiting = requestIdleCallback(() => void Part.load().catch(() => {}))
    return () => cancelIdleCallback(waiting)
  }, [Part])
  return wasOpen ? <Part /> : null
}
