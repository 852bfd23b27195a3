import { Fragment, type ReactElement, type ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'

export type TooltipSide = 'top' | 'right' | 'bottom' | 'left'

interface TooltipProps {
  label: ReactNode
  shortcut?: string
  side?: TooltipSide
  children: ReactElement
}

/** Holds the place of the tooltip until there is one. */
function Tooltip({ children }: TooltipProps) {
  return <Fragment>{children}</Fragment>
}

/** Says what an icon means, and why a control can't be used. What says both by itself gets none. */
export function withTooltip(
  label: string,
  iconOnly: boolean,
  disabledReason: string | undefined,
  shortcut: string | undefined,
  side: TooltipSide | undefined,
  control: ReactElement,
): ReactElement {
  if (!iconOnly && !disabledReason) return control
  const reason = iconOnly && disabledReason ? translate('common.pair', { a: label, b: disabledReason }) : disabledReason
  return (
    <Tooltip label={reason ?? label} shortcut={disabledReason ? undefined : shortcut} side={side}>
      {control}
    </Tooltip>
  )
}
