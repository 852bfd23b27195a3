import type { ReactElement } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Tooltip, type TooltipSide } from '#renderer/kit/tooltip/Tooltip.tsx'

export type { TooltipSide }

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
