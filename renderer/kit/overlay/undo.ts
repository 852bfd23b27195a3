/** One key takes back what was done last. Whoever offers to undo something, in a toast or elsewhere, offers it here. */
import { activeElementDeep } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { isTypingTarget, registerShortcut, type ShortcutOptions } from './shortcuts.ts'

/**
 * The last offer that still stands gets the key, once. In a text field the key belongs to the text.
 * `layer`: an element of the dialog that the offer belongs to.
 */
export function offerUndo(undo: () => void, { layer }: Pick<ShortcutOptions, 'layer'> = {}): Cleanup {
  const withdraw = registerShortcut(
    'mod+z',
    () => {
      withdraw()
      undo()
    },
    { layer, when: () => !isTypingTarget(activeElementDeep(document)) },
  )
  return withdraw
}
