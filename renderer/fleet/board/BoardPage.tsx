import { createContext, type ReactNode, use } from 'react'
import styles from './board.module.css'

/** In the panel the board has a height of its own; on a page it is as high as what is in it. */
export const CompactContext = createContext(false)

/** What a tab of the board shows, and below it what stays in reach however long that is. */
export function BoardPage({ foot, children }: { foot?: ReactNode; children: ReactNode }): ReactNode {
  const isCompact = use(CompactContext)
  return (
    <>
      <div className={isCompact ? `scroll ${styles.stack}` : styles.stack}>{children}</div>
      {foot && <div className={styles.foot}>{foot}</div>}
    </>
  )
}
