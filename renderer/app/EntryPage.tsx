import { type ReactNode, useEffect, useRef } from 'react'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import styles from './EntryPage.module.css'

interface EntryPageProps {
  title: string
  /** What stands above the title. */
  children?: ReactNode
  lines?: readonly (string | false)[]
  action?: ReactNode
  problem?: string | null
  /** The title takes the focus whenever this is another. */
  focusKey?: string
}

/** What stands before the window: one thing to know, and one to do. */
export function EntryPage({ title, children, lines = [], action, problem, focusKey }: EntryPageProps): ReactNode {
  const heading = useRef<HTMLHeadingElement>(null)
  useEffect(() => {
    document.title = `${title} · Ridavuz`
    return () => {
      document.title = 'Ridavuz'
    }
  }, [title])
  useEffect(() => {
    if (focusKey !== undefined) heading.current?.focus({ preventScroll: true })
  }, [focusKey])
  return (
    <section className={styles.page} aria-labelledby="entry-title">
      {children}
      <h1 id="entry-title" ref={heading} tabIndex={-1}>
        {title}
      </h1>
      {lines.map((line) => line && <p key={line}>{line}</p>)}
      {action}
      <div role="alert">
        {problem && (
          <Notice tone="error" announce={false}>
            {problem}
          </Notice>
        )}
      </div>
    </section>
  )
}
