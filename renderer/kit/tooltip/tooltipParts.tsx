/*
 * Binds the tooltip primitive to React by wrapping the shared popup parts. The root creates the
 * handle from its options and provides it, along with the portal container, to whatever is
 * rendered inside it. The trigger and the content pass the same `tooltip` definition to the
 * general popup components, and each gives its own part as the element to render. The arrow and
 * the shortcut are plain parts without a wrapper.
 */
import type { ReactNode } from 'react'
import { publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { PrimitiveProvider } from '#renderer/kit/core/react/handle.ts'
import { PortalContainerContext, usePortalContainer } from '#renderer/kit/core/react/portal.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import { PopupContent, PopupTrigger, type PopupTriggerProps } from '#renderer/kit/popup/popupParts.tsx'
import type { ContentProps } from '#renderer/kit/popup/types.ts'
import { tooltip } from './definition.ts'
import type { TooltipOptions } from './tooltipBehavior.ts'

/**
 * The keys name the parts and the values their default elements: `trigger: 'button'` becomes
 * `Parts.Trigger`. A part that is added here still has to be exported below, since `Parts` stays
 * private.
 */
const Parts = createParts(tooltip, { trigger: 'button', content: 'div', arrow: 'div', shortcut: 'span' })

export const TooltipArrow = Parts.Arrow
export const TooltipShortcut = Parts.Shortcut

/**
 * `container` is split off because it concerns the portal and not the primitive. `controller`
 * stays among the options, so the primitive gets it too, besides its use for publishing the
 * handle.
 */
export function TooltipRoot({ children, container, ...options }: TooltipOptions & { children?: ReactNode }) {
  const handle = usePrimitive(tooltip, options)
  publishControllerHandle(options.controller, handle)
  return (
    <PrimitiveProvider handle={handle}>
      <PortalContainerContext value={usePortalContainer(container)}>{children}</PortalContainerContext>
    </PrimitiveProvider>
  )
}

/**
 * Of what a popup trigger takes beyond a button's props, these four are offered. The limit is one
 * of types: nothing is filtered at run time.
 */
type TriggerProps = Pick<PopupTriggerProps, 'id' | 'payload' | 'controller' | 'render'>

export const TooltipTrigger = (props: PartElementProps<'button', TriggerProps>) => (
  <PopupTrigger primitive={tooltip} component={Parts.Trigger} {...props} />
)

/**
 * Where focus goes and whether the content stays mounted can't be set by users of a tooltip, so
 * the three props are taken out of the type.
 */
type PlacedProps = Omit<ContentProps, 'initialFocus' | 'finalFocus' | 'keepMounted'>

export const TooltipContent = (props: PartElementProps<'div', PlacedProps>) => (
  <PopupContent primitive={tooltip} component={Parts.Content} {...props} />
)
