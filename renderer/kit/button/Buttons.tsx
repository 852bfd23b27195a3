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

interface PressProps extends Omit<ButtonPrimitiveProps, 'onClick' | 'pendingAnnouncement'> {
  /** Whoever wants the button to wait for an answer says so with `loading`: what this returns counts for nothing. */
  onClick?: Click
}

/**
 * A page carries thousands of buttons. The browser's own, whose press nobody waits for, needs nothing of the kit but its
 * attributes.
 */
function NativeButton({ disabled, focusableWhenDisabled, type = 'button', onClick, ...props }: PressProps): ReactNode {
  const press: Click = (event) => {
    if (disabled) event.preventDefault()
    else onClick?.(event)
  }
  // A menu or tooltip that the button belongs to may say so too: only what is true is written over it.
  const state = disabled && {
    'data-disabled': '',
    ...(focusableWhenDisabled ? { 'aria-disabled': true } : { disabled: true }),
  }
  return <button {...props} {...state} data-slot="button" type={type} onClick={press} />
}

function DrawnButton({ onClick, ...props }: PressProps): ReactNode {
  const press: Click = (event) => {
    try {
      onClick?.(event)
    } catch (error) {
      // Nobody shows what the button would keep.
      reportError(error)
    }
  }
  return <ButtonPrimitive {...props} onClick={press} />
}

const pressable = ({ render }: PressProps) => (render ? DrawnButton : NativeButton)

export interface ButtonProps extends PressProps {
  /** One primary a view at most: the step the page is there for. */
  variant?: 'glass' | 'primary' | 'ghost' | 'danger'
  /** A spinner takes the icon's place, and the button can't be pressed. It keeps the focus. */
  loading?: boolean
  icon?: ReactNode
}

export function Button({
  variant = 'glass',
  loading = false,
  icon,
  disabled,
  className,
  children,
  autoFocus,
  ref,
  ...props
}: ButtonProps): ReactNode {
  const own = useRef<HTMLButtonElement>(null)
  const [takesFocus] = useState(autoFocus)
  useEffect(() => {
    if (takesFocus && own.current) focusQuietly(own.current)
  }, [takesFocus])

  const Pressable = pressable(props)
  return (
    <Pressable
      aria-busy={loading || undefined}
      {...props}
      ref={mergeRefs(own, ref)}
      className={joinClasses(styles.button, className)}
      data-variant={variant}
      data-loading={loading ? '' : undefined}
      disabled={disabled || loading}
      focusableWhenDisabled={loading || props.focusableWhenDisabled}
    >
      {loading ? <span aria-hidden className={joinClasses(classes.spinner, styles.lead)} /> : null}
      {icon && !loading ? <span className={styles.lead}>{icon}</span> : null}
      {children}
    </Pressable>
  )
}

export interface IconButtonProps extends Omit<PressProps, 'children'> {
  /** What it does, for the tooltip and for who can't see the icon. */
  label: string
  /** Its keys, as the tooltip shows them. */
  shortcut?: string
  icon: ReactNode
  tooltipSide?: TooltipSide
}

export function IconButton({ label, shortcut, icon, tooltipSide, className, ...props }: IconButtonProps): ReactNode {
  const Pressable = pressable(props)
  return withTooltip(
    label,
    true,
    undefined,
    shortcut,
    tooltipSide,
    <Pressable {...props} aria-label={label} className={joinClasses(styles.iconButton, className)}>
      {icon}
    </Pressable>,
  )
}

/** A button and the one that opens its menu, as one thing. */
export const SplitButton = ({ className, ...props }: ComponentPropsWithRef<'span'>): ReactNode => (
  <span {...props} className={joinClasses(styles.split, className)} />
)
