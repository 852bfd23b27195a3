/** What of a reply is selected, and where the button that quotes it stands. */

interface Box {
  left: number
  top: number
  width: number
  height: number
}

const fewestCharacters = 2
const noPlaceToBegin = 'button, input, textarea, [data-reply-actions]'

const elementAt = (node: Node | null) => (node instanceof Element ? node : (node?.parentElement ?? null))

/** Where it stands; null unless all of it lies in one reply. */
export function replySelectionQuote(selection: Selection | null, scroller: Element | null): Box | null {
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return null
  const [anchor, focus] = [elementAt(selection.anchorNode), elementAt(selection.focusNode)]
  const reply = anchor?.closest('article[data-message-role="reply"]')
  if (!reply?.contains(focus) || !scroller?.contains(reply) || anchor?.closest(noPlaceToBegin)) return null
  const box = selection.getRangeAt(0).getBoundingClientRect()
  const isShort = selection.toString().trim().length < fewestCharacters
  return isShort || (box.width === 0 && box.height === 0) ? null : box
}

/** In px. */
const half = 84
const above = 40
const air = 8

/** Of its upper middle, inside the transcript: above the selection, or below it where there is no room. */
export function quotePlace(box: Box, root: Box): { left: number; top: number } {
  const middle = box.left - root.left + box.width / 2
  const over = box.top - root.top - above
  const under = Math.min(box.top - root.top + box.height + air, root.height - above)
  return { left: Math.max(half, Math.min(middle, root.width - half)), top: over < air ? under : over }
}
