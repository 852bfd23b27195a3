import { useLayoutEffect, useRef } from 'react'
import { changeOf } from '#renderer/foundation/kept/mergeTexts.ts'
import type { Box } from './box.ts'

function caretAfter(caret: number, before: string, after: string): number {
  const { start, end, words } = changeOf(before, after)
  if (caret >= end) return caret + after.length - before.length
  return Math.min(caret, start + words.length)
}

/**
 * Puts the draft into the field where it differs. As its `value`, React would write it with each letter, and the browser
 * could take back only one letter at a time. The caret begins at the end, and stays with its words when others are put
 * before or behind them.
 */
export function useFieldText(box: Box, text: string): void {
  const shown = useRef<Box>(null)
  useLayoutEffect(() => {
    const isSame = shown.current === box
    shown.current = box
    const own = box.field.current
    if (!own || own.value === text) return
    const { value, selectionStart, selectionEnd } = own
    own.value = text
    if (isSame) own.setSelectionRange(caretAfter(selectionStart, value, text), caretAfter(selectionEnd, value, text))
    else own.scrollTop = own.scrollHeight
  })
}
