import { type ReactNode, useId } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import styles from './routines.module.css'

interface SectionProps {
  /** For who looks for it on the page. */
  name: 'missed' | 'suggestions' | 'scheduled' | 'check-ins' | 'tasks' | 'repositories' | 'tickets' | 'would-have-done'
  title: string
  /** Before the title. */
  lead?: ReactNode
  /**
   * Zero is shown as a number; null, or leaving it out, hides the count.
   */
  count?: number | null
  /** At the far end of the title's line. */
  aside?: ReactNode
  remark?: string | null
  className?: string
  children?: ReactNode
}

export function Section({ name, title, lead, count = null, aside, remark, className, children }: SectionProps) {
  const titleId = useId()
  return (
    <section aria-labelledby={titleId} className={joinClasses(styles.section, className)} data-routines-section={name}>
      <header>
        {lead}
        <h2 id={titleId}>{title}</h2>
        {count !== null && (
          <span className={styles.count} data-routines-section-count="">
            {formatNumber(count)}
          </span>
        )}
        {aside}
      </header>
      {remark && <p className={styles.remark}>{remark}</p>}
      {children}
    </section>
  )
}

/**
 * Decides nothing about when loading is over: whoever renders it has to swap it for the real rows.
 */
export const RowsComing = ({ rows, label }: { rows: number; label: string }): ReactNode => (
  <div role="status" aria-busy aria-label={label} className={styles.coming}>
    {Array.from({ length: rows }, (_, row) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they are alike
      <Skeleton key={row} height={10} />
    ))}
  </div>
)
