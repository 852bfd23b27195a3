import type { ReactNode } from 'react'
import type { Icon } from '#renderer/kit/icons/icons.ts'
import { handsFocusOn } from '#renderer/shell/stores/focus.ts'
import styles from './banners.module.css'

interface BannerProps {
  icon: Icon
  /** What it says. */
  children: ReactNode
  actions: ReactNode
  /** It changes by itself: a screen reader waits until it has settled. */
  busy?: boolean
  /** Marks for who looks for this very banner. */
  [mark: `data-${string}`]: string | number | undefined
}

/** Above the whole window, about the application itself. It pushes the window down instead of covering it. */
export const Banner = ({ icon: Mark, children, actions, busy, ...marks }: BannerProps): ReactNode => (
  <div {...marks} ref={handsFocusOn} role="status" aria-busy={busy} data-top-banner="" className={styles.banner}>
    <Mark />
    <p>{children}</p>
    {actions}
  </div>
)
