/** The panel grows for panes that need it and shrinks back after them, until the person sets its width themselves. */
import { useEffect, useEffectEvent, useRef } from 'react'
import type { PanelImperativeHandle } from 'react-resizable-panels'
import { useRightPanelHandle } from '#renderer/shell/frame/rightPanel.tsx'

export interface Room {
  /** How wide it was before it grew. */
  compact: number | null
  /** How wide it should be, unless somebody has moved its border. */
  expected: number | null
  /** Somebody has. */
  manual: boolean
}

export const unknownRoom: Room = { compact: null, expected: null, manual: false }

export const wideTarget = (windowWidth: number): number => Math.min(560, Math.round(0.45 * windowWidth))

/** `width` is what it has now; the second answer is what it gets, or null to leave it. */
export function nextRoom(room: Room, width: number, isWide: boolean, target: number): [Room, number | null] {
  const isMoved = room.expected !== null && Math.abs(width - room.expected) > 2
  if (isMoved || room.manual) return [{ ...room, expected: width, manual: true }, null]
  if (isWide) {
    if (width >= target) return [{ ...room, expected: width }, null]
    return [{ ...room, compact: width, expected: target }, target]
  }
  if (room.compact === null) return [{ ...room, expected: width }, null]
  return [{ ...room, compact: null, expected: room.compact }, room.compact]
}

const widthOf = (panel: PanelImperativeHandle) => Math.round(panel.getSize().inPixels)

export function useRoom(isWide: boolean): void {
  const panel = useRightPanelHandle()
  const room = useRef(unknownRoom)
  const wasWide = useRef(isWide)

  /** Once the panel has the width that it was given. */
  function noteWidth(panel: PanelImperativeHandle) {
    return requestAnimationFrame(() =>
      requestAnimationFrame(() => {
        try {
          room.current = { ...room.current, expected: widthOf(panel) }
        } catch {
          // It has left the row meanwhile.
          room.current = unknownRoom
        }
      }),
    )
  }
  const begin = useEffectEvent((panel: PanelImperativeHandle) => noteWidth(panel))
  useEffect(() => {
    if (panel) begin(panel)
  }, [panel])

  const make = useEffectEvent(() => {
    if (wasWide.current === isWide) return
    wasWide.current = isWide
    if (!panel) return
    try {
      const [next, width] = nextRoom(room.current, widthOf(panel), isWide, wideTarget(innerWidth))
      room.current = next
      if (width === null) return
      panel.resize(width)
      noteWidth(panel)
    } catch {
      room.current = unknownRoom
    }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another pane is the reason to look
  useEffect(() => make(), [isWide])
}
