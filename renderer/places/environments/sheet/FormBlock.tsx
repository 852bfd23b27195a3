import type { ReactNode } from 'react'
import styles from './sheet.module.css'

interface FormBlockProps {
  title: string
  /** What one should know about it. */
  line?: ReactNode
  children?: ReactNode
}

/** One thing of a form: its name, and its value beside it. */
export const FormBlock = ({ title, line, children }: FormBlockProps): ReactNode => (
  <section className={styles.block}>
    <header>
      <h3>{title}</h3>
      {line && <p>{line}</p>}
    </header>
    <div>{children}</div>
  </section>
)

interface TextProps {
  children: ReactNode
  [mark: `data-${string}`]: string
}

/** A value that can only be read. */
export const Says = (props: TextProps): ReactNode => <p {...props} className={styles.says} />

export const Hint = (props: TextProps): ReactNode => <p {...props} className={styles.hint} />
