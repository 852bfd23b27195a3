/** The buttons that pages use. */
import { type ComponentPropsWithRef, type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import { mergeRefs } from '#renderer/kit/core/react/elementProps.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { ButtonPrimitive, type ButtonPrimitiveProps } from './ButtonPrimitive.tsx'
import styles from './buttons.module.css'
import { type TooltipSide, withTooltip } from './withTooltip.tsx'

type Click = (event: MouseEvent<HTMLButtonElement>) => void

/** Whoever wants the button to wait for an answer says so with `loading`: here the answer counts for nothing. */
const pressOnly = (onClick: Click | undefined) =>
  onClick &&
  ((event: MouseEvent<HTMLButtonElement>) => {
    try {
      onClick(event)
    } catch (error) {
      // Nobody shows what the button itself would keep.
      reportError(error)
    }
  })

export interface ButtonProps extends Omit<ButtonPrimitiveProps, 'onClick'> {
  /** One primary a view at most: the step the page is there for. */
  variant?: 'glass' | 'primary' | 'ghost' | 'danger'
  /** A spinner takes the icon's place, and the button can't be pressed. It keeps the focus. */
  loading?: boolean
  icon?: ReactNode
  onClick?: Click
}

export function Button({
  variant = 'glass',
  loading = false,
  icon,
  disabled,
  className,
  children,
  onClick,
  autoFocus,
  ref,
  ...props
}: ButtonProps): ReactNode {
  const own = useRef<HTMLButtonElement>(null)
  const [takesFocus] = useState(autoFocus)
  useEffect(() => {
    if (takesFocus && own.current) focusQuietly(own.current)
  }, [takesFocus])

  return (
    <ButtonPrimitive
      aria-busy={loading || undefined}
      {...props}
      ref={mergeRefs(own, ref)}
      className={joinClasses(styles.button, className)}
      data-variant={variant}
      data-loading={loading ? '' : undefined}
      disabled={disabled || loading}
      focusableWhenDisabled={loading}
      onClick={pressOnly(onClick)}
    >
      {loading ? <span aria-hidden className={joinClasses(classes.spinner, styles.lead)} /> : null}
      {icon && !loading ? <span className={styles.lead}>{icon}</span> : null}
      {children}
    </ButtonPrimitive>
  )
}

export interface IconButtonProps extends Omit<ButtonPrimitiveProps, 'onClick' | 'children'> {
  /** What it does, for the tooltip and for who can't see the icon. */
  label: string
  /** Its keys, as the tooltip shows them. */
  shortcut?: string
  icon: ReactNode
  tooltipSide?: TooltipSide
  onClick?: Click
}

export function IconButton({
  label,
  shortcut,
  icon,
  tooltipSide,
  className,
  onClick,
  ...props
}: IconButtonProps): ReactNode {
  return withTooltip(
    label,
    true,
    undefined,
    shortcut,
    tooltipSide,
    <ButtonPrimitive
      {...props}
      aria-label={label}
      className={joinClasses(styles.iconButton, className)}
      onClick={pressOnly(onClick)}
    >
      {icon}
    </ButtonPrimitive>,
  )
}

/** A button and the one that opens its menu, as one thing. */
export const SplitButton = ({ className, ...props }: ComponentPropsWithRef<'span'>): ReactNode => (
  <span {...props} className={joinClasses(styles.split, className)} />
)
