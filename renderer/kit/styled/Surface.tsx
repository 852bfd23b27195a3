import type { ComponentPropsWithRef, ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import styles from './surface.module.css'

export interface SurfaceProps extends ComponentPropsWithRef<'div'> {
  /** How near it is: `base.css` tells what each ground is for. */
  surface: 'glass' | 'sheet' | 'card' | 'raised' | 'tonal'
  /** With a touch of the accent. */
  tonal?: boolean
}

/** A plain box on one of the grounds of the design. */
export const Surface = ({ surface, tonal = false, className, ...props }: SurfaceProps): ReactNode => (
  <div
    {...props}
    data-surface={surface}
    data-tonal={tonal || surface === 'tonal' ? '' : undefined}
    className={joinClasses(surface === 'tonal' ? 'card' : surface, styles.surface, className)}
  />
)
