import { useEffect, useState } from 'react'
import { hasGrownFrom } from '#renderer/content/markdown/lines.ts'
import { highlightCode, peekHighlight } from './highlight.ts'
import type { Grammar, HighlightLine } from './tokenize.ts'

/** Code that still grows is coloured when it has rested for so long. */
const restMs = 180

interface Highlighted {
  code: string
  grammar: Grammar
  lines: readonly HighlightLine[]
}

function peek(code: string, grammar: Grammar | null): Highlighted | null {
  const lines = grammar && peekHighlight(code, grammar)
  return grammar && lines && { code, grammar, lines }
}

const none: readonly HighlightLine[] = []

/** The lines of the code as far as they are coloured. The last of them may be only the beginning of its line. */
export function useHighlight(code: string, grammar: Grammar | null, streaming: boolean): readonly HighlightLine[] {
  const [highlighted, setHighlighted] = useState(() => peek(code, grammar))

  useEffect(() => {
    if (!grammar) return
    const known = peek(code, grammar)
    if (known) return setHighlighted((before) => (before?.lines === known.lines ? before : known))

    let isCurrent = true
    const start = () =>
      highlightCode(code, grammar).then(
        (lines) => isCurrent && setHighlighted({ code, grammar, lines }),
        // Plain code can be read too.
        () => {},
      )
    const timer = streaming ? setTimeout(start, restMs) : void start()
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [code, grammar, streaming])

  return highlighted?.grammar === grammar && hasGrownFrom(code, highlighted.code) ? highlighted.lines : none
}
