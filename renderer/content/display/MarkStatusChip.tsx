import type { ReactNode } from 'react'
import type { RowState } from '#renderer/foundation/thread/types.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'

type Mark = RowState['mark'] | undefined

const states: Partial<Record<string, 'running' | 'ready' | 'needs-you' | 'blocked'>> = {
  live: 'running',
  ready: 'ready',
  lantern: 'needs-you',
  danger: 'blocked',
}

export const markStateOf = (mark: Mark) => (mark && states[mark]) ?? 'resting'

export interface MarkStatusChipProps {
  mark: Mark
  word: ReactNode
  className?: string
}

/** How a conversation is doing, in a row that lists it. */
export const MarkStatusChip = ({ mark, word, className }: MarkStatusChipProps): ReactNode => (
  <StatusLine state={markStateOf(mark)} word={word} size={12} className={className} />
)
