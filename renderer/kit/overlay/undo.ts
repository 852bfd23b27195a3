/** One key takes back what was done last. Whoever offers to undo something, in a toast or elsewhere, offers it here. */
import { activeElementDeep } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { isTypingTarget, registerShortcut, type ShortcutOptions } from './shortcuts.ts'

/**
 * Takes back what was last written in a field, as the browser would for the same key. False when nothing was: words that
 * left the field by themselves are still on the browser's list, and so are those of other fields.
 */
function undoWriting(field: HTMLElement): boolean {
  const textOf = () => ('value' in field ? field.value : field.textContent)
  const before = textOf()
  document.execCommand('undo')
  if (activeElementDeep(document) === field) return textOf() !== before
  document.execCommand('redo')
  field.focus()
  return false
}

/** What ends the offer that has the key. */
let holder: Cleanup | null = null
const listeners = new Set<() => void>()

function give(next: Cleanup | null) {
  holder = next
  for (const hear of [...listeners]) hear()
}

export const undoKey = {
  holder: () => holder,
  subscribe(hear: () => void): Cleanup {
    listeners.add(hear)
    return () => void listeners.delete(hear)
  },
}

/**
 * The last offer gets the key, once: whoever presses it again means nothing that was done before. In a text field the key belongs to the text, for as long as there is
 * something to take back in it.
 * `layer`: an element of the dialog that the offer belongs to.
 */
export function offerUndo(undo: () => void, { layer }: Pick<ShortcutOptions, 'layer'> = {}): Cleanup {
  holder?.()
  const release = registerShortcut(
    'mod+z',
    () => {
      const focused = activeElementDeep(document)
      if (focused instanceof HTMLElement && isTypingTarget(focused) && undoWriting(focused)) return
      withdraw()
      undo()
    },
    { layer },
  )
  function withdraw() {
    release()
    if (holder === withdraw) give(null)
  }
  give(withdraw)
  return withdraw
}
