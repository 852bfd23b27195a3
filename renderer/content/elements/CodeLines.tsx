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

const partSize = 64

/** In parts, so that a new line among thousands disturbs only its own, and those out of sight needn't be laid out. */
export function CodeLines({ lines, highlighted, isCommand }: CodeLinesProps): ReactNode {
  const parts: ReactNode[] = []
  for (let from = 0; from < lines.length; from += partSize) {
    const [own, colours] = [lines, highlighted].map((all) => all.slice(from, from + partSize)) as [string[], Colours]
    parts.push(<CodePart key={from} first={from + 1} lines={own} highlighted={colours} isCommand={isCommand} />)
  }
  return parts
}

type Colours = readonly HighlightLine[]

const isSame = (one: readonly unknown[], other: readonly unknown[]) =>
  one.length === other.length && one.every((each, at) => each === other[at])

const CodePart = memo(
  ({ first, lines, highlighted, isCommand }: CodeLinesProps & { first: number }) => (
    <span data-code-part="">
      {lines.map((text, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is known by its number
        <CodeLine key={at} number={first + at} text={text} tokens={highlighted[at]} isCommand={isCommand} />
      ))}
    </span>
  ),
  (before, now) =>
    before.isCommand === now.isCommand &&
    isSame(before.lines, now.lines) &&
    isSame(before.highlighted, now.highlighted),
)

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
