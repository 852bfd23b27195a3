import { type ReactNode, use, useEffect, useRef } from 'react'
import { TitleFocusContext } from './titleFocus.ts'
import styles from './place.module.css'

interface CustomizePageHeaderProps {
  title: string
  subtitle?: string | undefined
  /** At the far end of the title. */
  action?: ReactNode
}

/** The head of every page. Whoever comes to another page begins at its title. */
export function CustomizePageHeader({ title, subtitle, action }: CustomizePageHeaderProps): ReactNode {
  const heading = useRef<HTMLHeadingElement>(null)
  const takeFocus = use(TitleFocusContext)
  useEffect(() => takeFocus(heading.current), [takeFocus])
  return (
    <header className={styles.head}>
      <div className={styles.title}>
        <h1 ref={heading} tabIndex={-1} data-customize-title="">
          {title}
        </h1>
        {action && <div className={styles.actions}>{action}</div>}
      </div>
      {subtitle && <p>{subtitle}</p>}
    </header>
  )
}
