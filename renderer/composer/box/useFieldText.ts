import { useLayoutEffect, useRef } from 'react'
import { changeOf } from '#renderer/foundation/kept/mergeTexts.ts'
import { type Box, isSending } from './box.ts'

function caretAfter(caret: number, before: string, after: string): number {
  const { start, end, words } = changeOf(before, after)
  if (caret >= end) return caret + after.length - before.length
  return Math.min(caret, start + words.length)
}

/** As keys would write it: the browser takes that back too, and makes a muddle of whatever a new `value` has replaced. */
function typeChange(field: HTMLTextAreaElement, text: string) {
  const { start, end, words } = changeOf(field.value, text)
  field.setSelectionRange(start, end)
  // As plain text, a thousand lines would take seconds.
  if (words) document.execCommand('insertHTML', false, words.replaceAll('&', '&amp;').replaceAll('<', '&lt;'))
  else document.execCommand('delete')
}

/**
 * Puts the draft into the field where it differs. As its `value`, React would write it with each letter, and the browser
 * could take back only one letter at a time. The caret begins at the end, and stays with its words when others are put
 * before or behind them.
 *
 * Answers what tells, when the field has changed, whether somebody has written there.
 */
export function useFieldText(box: Box, text: string): () => boolean {
  const shown = useRef<Box>(null)
  const isFollowing = useRef(false)
  const isTouched = useRef(false)
  useLayoutEffect(() => {
    const isSame = shown.current === box
    shown.current = box
    const own = box.field.current
    if (!own || own.value === text) return
    const { value, selectionStart, selectionEnd } = own
    isFollowing.current = true
    // What is there from before, or is on its way, is nothing that the person would take back.
    const isTheirs = isSame && isTouched.current && (text !== '' || !isSending(box))
    if (isTheirs && document.activeElement === own) typeChange(own, text)
    if (own.value !== text) own.value = text
    isFollowing.current = false
    if (isSame) own.setSelectionRange(caretAfter(selectionStart, value, text), caretAfter(selectionEnd, value, text))
    else own.scrollTop = own.scrollHeight
  })
  return () => {
    if (!isFollowing.current) isTouched.current = true
    return !isFollowing.current
  }
}
