/** Keys that a page gives to a part: `shortcut="mod+k"`. */
import { connectedParts } from '#renderer/kit/core/parts/attach.ts'
import { chordHint } from '#renderer/kit/core/page/chords.ts'
import type { Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { type ShortcutOptions, registerShortcut } from '#renderer/kit/overlay/shortcuts.ts'

type Chord = string | null | undefined

/** Keeps a chord registered, also when it becomes another one. */
export function bindShortcut(
  chord: () => Chord,
  handler: (event: KeyboardEvent) => void,
  options: ShortcutOptions,
  subscribe: (listener: () => void) => Cleanup,
): Cleanup {
  let registered = ''
  let unregister: Cleanup | undefined
  const update = () => {
    const now = chord() || ''
    if (now === registered) return
    registered = now
    unregister?.()
    unregister = now ? registerShortcut(now, handler, options) : undefined
  }
  update()
  const stop = subscribe(update)
  return () => {
    stop()
    unregister?.()
  }
}

/** The shortcut of the part that the element lies in, or `beside`: next to which it lies. */
export function findPartShortcut(
  ctx: PrimitiveContext,
  slot: string,
  element: Element,
  { beside = false } = {},
): string | undefined {
  const around = beside ? element.parentElement : null
  return connectedParts(ctx, slot).find(({ el }) => el.contains(element) || around?.contains(el))?.props.shortcut
}

export const shortcutText = (chord: Chord, apple: boolean) => (chord ? chordHint(chord, apple) : '')
