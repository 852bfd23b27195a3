import { translate } from '#renderer/foundation/texts/texts.ts'
import type { VuzezMark } from '#renderer/foundation/thread/types.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'

/** Mark → state of the line, and the word that the caption begins with */
const CAPTION_MARKS = {
  live: ['running', 'state.running'],
  ready: ['ready', 'state.ready'],
  lantern: ['needs-you', 'state.needs_you'],
  danger: ['blocked', 'state.blocked'],
} as const

interface VuzezCaptionProps {
  caption: string
  mark: VuzezMark | null
  className?: string | undefined
}

/** What it does, in words. What it is about steps back behind how it stands. */
export function VuzezCaption({ caption, mark, className }: VuzezCaptionProps) {
  const [state, key] = mark ? CAPTION_MARKS[mark] : ['resting', null]
  const word = key && translate(key)
  const lead = word && translate('state.with', { state: word, what: '' })
  const isSplit = lead && caption.startsWith(lead)
  return (
    <StatusLine
      key={`${mark} ${caption}`}
      className={className}
      state={state}
      size={12}
      word={isSplit ? word : caption}
      detail={isSplit ? caption.slice(lead.length) : undefined}
    />
  )
}
