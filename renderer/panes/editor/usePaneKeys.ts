/*
 * Hears keydown on the window in the capture phase, before handlers further in, and runs save or
 * close if the pane has the event's target or the focus.
 */
import { type RefObject, useEffect, useEffectEvent } from 'react'
import { canonicalChord } from '#core/keys/chords.ts'
import { chordsOf } from '#core/keys/press.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'

const save = canonicalChord('Mod+S', isMac)!
const close = canonicalChord('Mod+W', isMac)!

/** Saving and closing, wherever in the pane one is. Nobody else gets these keys then. */
export function usePaneKeys(pane: RefObject<HTMLElement | null>, does: { save(): void; close(): void }): void {
  // Sees the newest `does` at each press, so the listener is added just once.
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || event.isComposing || event.keyCode === 229) return
    const isInside = [event.target, document.activeElement].some(
      (element) => element instanceof Node && pane.current?.contains(element),
    )
    const chords = isInside ? chordsOf(event, isMac) : []
    const run = chords.includes(save) ? does.save : chords.includes(close) ? does.close : null
    if (!run) return
    event.preventDefault()
    event.stopImmediatePropagation()
    // A held key is still kept from the browser, but its repeats run nothing.
    if (!event.repeat) run()
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => press(event)
    addEventListener('keydown', listener, true)
    return () => removeEventListener('keydown', listener, true)
  }, [])
}
