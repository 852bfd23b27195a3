import { memo, type ReactNode } from 'react'
import { spelledOut } from '#renderer/content/display/unseenMarks.ts'
import type { HighlightLine } from '#renderer/content/highlight/tokenize.ts'

export interface CodeLinesProps {
  lines: readonly string[]
  /** As far as they are known; the rest is drawn plain. */
  highlighted: readonly HighlightLine[]
  /** It may be run as it stands, so nothing in it may be unseen. */
  isCommand: boolean
}

export const CodeLines = ({ lines, highlighted, isCommand }: CodeLinesProps): ReactNode =>
  lines.map((text, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a line is known by its number
    <CodeLine key={at} number={at + 1} text={text} tokens={highlighted[at]} isCommand={isCommand} />
  ))

interface CodeLineProps {
  number: number
  text: string
  tokens: HighlightLine | undefined
  isCommand: boolean
}

const CodeLine = memo(function CodeLine({ number, text, tokens = [], isCommand }: CodeLineProps) {
  const show = (piece: string) => (isCommand ? spelledOut(piece) : piece)
  const coloured = tokens.reduce((length, token) => length + token.text.length, 0)
  return (
    <span data-code-line="" data-line-number={number}>
      {tokens.map(({ text, role }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they only ever change all together
        <span key={at} data-role={role}>
          {show(text)}
        </span>
      ))}
      {`${show(text.slice(coloured))}\n`}
    </span>
  )
})
