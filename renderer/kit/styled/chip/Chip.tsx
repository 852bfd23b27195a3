/*
 * Draws a small label with an optional icon, as a plain span or, when a click handler is given, as
 * a ButtonPrimitive. Both forms carry the same tone and content, and the button adds a class for
 * its clickable look.
 */
import type { ComponentPropsWithoutRef, MouseEvent, ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { ButtonPrimitive } from '#renderer/kit/button/ButtonPrimitive.tsx'
import styles from './chip.module.css'

export interface ChipProps extends Omit<ComponentPropsWithoutRef<'button'>, 'onClick'> {
  /**
   * The intersection with an empty object type accepts any string while editors still suggest the
   * four named tones.
   */
  tone?: 'neutral' | 'muted' | 'accent' | 'mono' | (string & {})
  icon?: ReactNode
  /** Makes it a button. */
  onClick?(event: MouseEvent<HTMLButtonElement>): unknown
}

/** A word or two about the thing beside it. */
export function Chip({ tone = 'neutral', icon, className, children, onClick, ...props }: ChipProps): ReactNode {
  // Only plain text gets the wrapper; elements passed as children keep their own markup.
  const words = typeof children === 'string' ? <span className="cut">{children}</span> : children
  if (!onClick) {
    return (
      <span
        {...(props as ComponentPropsWithoutRef<'span'>)}
        data-tone={tone}
        className={joinClasses(styles.chip, className)}
      >
        {icon}
        {words}
      </span>
    )
  }
  return (
    <ButtonPrimitive
      {...props}
      data-tone={tone}
      className={joinClasses(styles.chip, styles.clickable, className)}
      onClick={(event) => void onClick(event)}
    >
      {icon}
      {words}
    </ButtonPrimitive>
  )
}
