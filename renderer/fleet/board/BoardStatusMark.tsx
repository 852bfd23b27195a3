import type { ReactNode } from 'react'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import styles from './board.module.css'
import type { BoardMark } from './words.ts'

/** Stands in the gutter, still: a board of workers would flicker. Its word is heard, and shown under the pointer. */
export const BoardStatusMark = ({ state, word }: { state: BoardMark; word: string }): ReactNode => (
  <Tooltip label={word} isHeard={false}>
    <span role="img" aria-label={word} className={styles.mark} data-state={state}>
      {state === 'resting' ? <i className={styles.resting} /> : <StateGlyph state={state} size={13} />}
    </span>
  </Tooltip>
)
