import { type ReactNode, useId } from 'react'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import styles from './listSection.module.css'

interface ListSectionProps {
  title: string
  count?: number
  /** At the far end of the title. */
  aside?: ReactNode
  /** What the person should know of all of them. */
  line?: string | undefined
  children?: ReactNode
}

/** Things of one kind, under their name. */
export function ListSection({ title, count = 0, aside, line, children }: ListSectionProps): ReactNode {
  const id = useId()
  return (
    <section aria-labelledby={id} className={styles.section}>
      <div className={styles.head}>
        <h2 id={id}>{title}</h2>
        <CountTicker value={count} max={999} />
        {aside && <div className={styles.aside}>{aside}</div>}
      </div>
      {line && <p className={styles.line}>{line}</p>}
      {children}
    </section>
  )
}
