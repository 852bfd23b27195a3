import { useLayoutEffect, useRef } from 'react'
import { written } from '#renderer/foundation/kept/drafts.ts'
import { changeOf } from '#renderer/foundation/kept/mergeTexts.ts'
import type { Box } from './box.ts'

function caretAfter(caret: number, before: string, after: string): number {
  const { start, end, words } = changeOf(before, after)
  if (caret >= end) return caret + after.length - before.length
  return Math.min(caret, start + words.length)
}

/**
 * The caret begins at the end of the draft, and stays with its words when others are put before or behind them. The browser
 * has it at the beginning of a new field, and moves it to the end whenever the text is changed for the person.
 */
export function useSteadyCaret({ draft, field }: Box, text: string): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each field
  useLayoutEffect(() => {
    const own = field.current
    if (!own) return
    own.setSelectionRange(own.value.length, own.value.length)
    own.scrollTop = own.scrollHeight
  }, [])

  /** What still stands in the field when the draft changes. */
  const before = useRef<Pick<HTMLTextAreaElement, 'value' | 'selectionStart' | 'selectionEnd'>>(null)
  useLayoutEffect(
    () =>
      draft.subscribe((state) => {
        const own = field.current
        if (!own || own.value === written(state).text) return
        const { value, selectionStart, selectionEnd } = own
        before.current = { value, selectionStart, selectionEnd }
      }),
    [draft, field],
  )
  useLayoutEffect(() => {
    const was = before.current
    before.current = null
    if (!was || field.current?.value !== text) return
    const [start, end] = [was.selectionStart, was.selectionEnd].map((at) => caretAfter(at, was.value, text))
    field.current.setSelectionRange(start!, end!)
  }, [field, text])
}
