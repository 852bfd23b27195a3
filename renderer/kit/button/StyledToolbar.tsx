/** The toolbar that pages use, and its buttons. */
import { type ComponentProps, createContext, type FocusEvent, type ReactNode, useContext, useId, useState } from 'react'
import { useTextDirection } from '#renderer/foundation/page/direction.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { type ElementProps, renderElement } from '#renderer/kit/core/react/elementProps.ts'
import type { Loose } from '#renderer/kit/core/types.ts'
import buttons from './buttons.module.css'
import styles from './toolbar.module.css'
import { ToolbarButton, ToolbarInput, ToolbarRoot, type ToolbarRootProps } from './toolbarParts.tsx'
import { type TooltipSide, withTooltip } from './withTooltip.tsx'

export interface StyledToolbarProps extends ToolbarRootProps {
  size?: 'default' | 'compact'
  className?: string
}

export function StyledToolbar({
  size = 'default',
  orientation = 'horizontal',
  className,
  ...props
}: StyledToolbarProps): ReactNode {
  const dir = useTextDirection()
  return (
    <ToolbarRoot
      dir={dir}
      {...props}
      orientation={orientation}
      data-size={size}
      className={joinClasses(styles.toolbar, className)}
    />
  )
}

type ToolbarButtonProps = ComponentProps<typeof ToolbarButton>

export interface ToolbarItemProps extends Omit<ToolbarButtonProps, 'children' | 'className'> {
  label: string
  icon?: ReactNode
  shortcut?: string
  /** Disables the item, and is what its tooltip then says. */
  disabledReason?: string
  tooltipSide?: TooltipSide
  /** Without words of its own the item is its icon. */
  children?: ReactNode
  className?: string
}

export function ToolbarItem({
  label,
  icon,
  shortcut,
  disabledReason,
  tooltipSide,
  children,
  className,
  disabled,
  ...props
}: ToolbarItemProps): ReactNode {
  // A tooltip that comes or goes brings a new element. By its id the toolbar knows the item again, and keeps the focus.
  const id = useId()
  const iconOnly = children === undefined || children === null || children === false
  return withTooltip(
    label,
    iconOnly,
    disabledReason,
    shortcut,
    tooltipSide,
    <ToolbarButton
      id={id}
      {...props}
      disabled={disabled || Boolean(disabledReason)}
      focusableWhenDisabled
      aria-label={iconOnly ? label : undefined}
      aria-description={disabledReason}
      data-icon-only={iconOnly ? '' : undefined}
      data-variant={iconOnly ? undefined : 'ghost'}
      className={joinClasses(iconOnly ? buttons.iconButton : buttons.button, className)}
    >
      {icon && !iconOnly ? <span className={buttons.lead}>{icon}</span> : icon}
      {children}
    </ToolbarButton>,
  )
}

// Where the focus comes in ------------------------------------------------------------------------------------------------

/** Whether the buttons themselves still say which of them Tab reaches. */
const PreferredStop = createContext(false)

interface PreferredStopToolbarProps extends ToolbarRootProps {
  hasPreferredStop?: boolean
}

/**
 * Tab comes in at the control that the page prefers; once somebody has been inside, where the focus was last. Who was only
 * led to the toolbar itself, by a key, hasn't been inside.
 */
export function PreferredStopToolbar({
  hasPreferredStop = false,
  onFocus,
  ...props
}: PreferredStopToolbarProps): ReactNode {
  const [wasInside, setWasInside] = useState(false)
  const hearFocus = (event: FocusEvent<HTMLDivElement>) => {
    if (event.target !== event.currentTarget) setWasInside(true)
    onFocus?.(event)
  }
  return (
    <PreferredStop value={hasPreferredStop && !wasInside}>
      <ToolbarRoot {...props} onFocus={hearFocus} />
    </PreferredStop>
  )
}

type Preferable<Props> = Props & { initialFocus?: boolean }

/** How a control is drawn while the page still says which of them Tab reaches. */
function usePreferredStop(tag: 'button' | 'input', initialFocus: boolean, render: ToolbarButtonProps['render']) {
  const isPreferring = useContext(PreferredStop)
  const draw = (element: ElementProps, state: Loose) =>
    renderElement(tag, { ...element, tabIndex: initialFocus ? 0 : -1 }, render, state)
  return isPreferring ? draw : render
}

export const PreferredStopButton = ({
  initialFocus = false,
  render,
  ...props
}: Preferable<ToolbarButtonProps>): ReactNode => (
  <ToolbarButton {...props} render={usePreferredStop('button', initialFocus, render)} />
)

export const PreferredStopInput = ({
  initialFocus = false,
  render,
  ...props
}: Preferable<ComponentProps<typeof ToolbarInput>>): ReactNode => (
  <ToolbarInput {...props} render={usePreferredStop('input', initialFocus, render)} />
)
