/*
 * Draws the small mark of a run's state: given children first, then an icon from the table here,
 * and otherwise the common StateGlyph. It is hidden from screen readers, so the state must be told
 * elsewhere.
 */
import type { ReactNode } from 'react'
import { ClockIcon } from '#renderer/kit/icons/icons.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import styles from './execution.module.css'
import type { RunState } from './runState.ts'

const icons: Partial<Record<RunState['mark'], ReactNode>> = {
  waiting: <ClockIcon />,
  stopped: <i className={styles.stopped} />,
}

/** How a run stands, in the gutter before its name. */
export const RunMark = ({ mark, children }: { mark: RunState['mark']; children?: ReactNode }): ReactNode => (
  <span className={styles.mark} data-mark={mark} aria-hidden>
    {children ?? icons[mark] ?? <StateGlyph state={mark} size={13} />}
  </span>
)
