/*
 * Draws one row of the sidebar as a plain button with an icon, a label that may be cut off and, at
 * its end, the shortcut.
 */
import type { ComponentPropsWithRef, ReactNode } from 'react'
import { sessionRowStyles as styles } from '#renderer/sidebar/styles.ts'
import { ariaKeyShortcuts } from './shortcuts.ts'

export interface SidebarNavButtonProps extends Omit<ComponentPropsWithRef<'button'>, 'children'> {
  icon: ReactNode
  label: string
  /**
   * As it is shown, such as "Ctrl+N"; for assistive technology it is turned into "Control+N".
   */
  shortcut?: string
  /** By this the focus finds its way back, when what the button opened closes. */
  nav?: string
  current?: boolean
  primary?: boolean
}

/**
 * What stands after the spread wins: a class name or a data-nav among the other props is replaced,
 * while handlers, the ref and further data attributes reach the button.
 */
export const SidebarNavButton = ({ icon, label, shortcut, nav, current, primary, ...props }: SidebarNavButtonProps) => (
  <button
    type="button"
    {...props}
    className={styles.row}
    aria-current={current ? 'page' : undefined}
    aria-keyshortcuts={shortcut && ariaKeyShortcuts(shortcut)}
    data-nav={nav}
    data-primary={primary ? '' : undefined}
    data-ring="inside"
  >
    {icon}
    <span className={`${styles.label} cut`}>{label}</span>
    {shortcut && (
      <span aria-hidden className={styles.end}>
        <bdi dir="ltr">{shortcut}</bdi>
      </span>
    )}
  </button>
)
