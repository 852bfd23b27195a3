import type { ReactNode } from 'react'
import { useVuzezView } from '#renderer/shell/stores/vuzezView.ts'
import styles from './view.module.css'

/** What the Vuzez's full view lies over: all but the composer. */
export function Coverable({ children }: { children: ReactNode }): ReactNode {
  const isFull = useVuzezView(({ full }) => full)
  return (
    <div className={styles.coverable} inert={isFull}>
      {children}
    </div>
  )
}
