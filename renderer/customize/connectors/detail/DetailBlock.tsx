import type { ReactNode } from 'react'
import styles from './detail.module.css'

interface DetailBlockProps {
  title: string
  /** What it is about. */
  line?: string
  /** Beside the title. */
  aside?: ReactNode
  children: ReactNode
}

/** One matter of what is opened in the list. */
export const DetailBlock = ({ title, line, aside, children }: DetailBlockProps): ReactNode => (
  <section className={styles.block}>
    <header>
      <h3>{title}</h3>
      {aside}
    </header>
    {line && <p className={styles.line}>{line}</p>}
    {children}
  </section>
)
