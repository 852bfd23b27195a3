import { cloneElement, type ReactElement, type ReactNode, useLayoutEffect, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import type { ElementProps } from '#renderer/kit/core/react/elementProps.ts'
import { type PrimitiveHandle, PrimitiveProvider } from '#renderer/kit/core/react/handle.ts'
import { portalTo, usePortalContainer } from '#renderer/kit/core/react/portal.ts'
import { partAttributes } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import type { PopupApi } from '#renderer/kit/popup/types.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { tooltip } from './definition.ts'
import { tooltipContentId, tooltipIsLabel } from './naming.ts'
import styles from './tooltip.module.css'
import type { TooltipOptions, TooltipState } from './tooltipBehavior.ts'
import { TooltipContent } from './tooltipParts.tsx'
import { watchPlace } from './watchPlace.ts'

type Handle = PrimitiveHandle<TooltipOptions, TooltipState, PopupApi>

export type TooltipSide = 'top' | 'right' | 'bottom' | 'left'

export interface TooltipProps {
  label: ReactNode
  /** Keys, as a person reads them. */
  shortcut?: string
  side?: TooltipSide
  /** Asked each time: false keeps it closed. */
  shouldOpen?(): boolean
  /** False where it only repeats what the control leads to, and would be much to hear each time. */
  isHeard?: boolean
  /** What it is about: one element that takes a ref. */
  children: ReactElement
}

/**
 * Says what an icon means, or what there was no room for. Every icon button has one, so one that is closed must cost next
 * to nothing: its popup is made when it opens, and nothing here listens to its state.
 */
export function Tooltip({
  label,
  shortcut,
  side = 'bottom',
  shouldOpen,
  isHeard = true,
  children,
}: TooltipProps): ReactNode {
  const [shows, setShows] = useState(false)
  // Read from the state itself: this only draws the control again.
  const [, setNames] = useState(false)
  const handle: Handle = usePrimitive<TooltipOptions, TooltipState, PopupApi>(tooltip, {
    onOpenChange(open, details) {
      if (!open) return
      // What the control has opened itself says more.
      const isExpanded = handle.api.internal.triggerElement()?.getAttribute('aria-expanded') === 'true'
      if (isExpanded || shouldOpen?.() === false) details.cancel()
      else setShows(true)
    },
    onOpenChangeComplete(open) {
      if (!open) setShows(false)
    },
  })
  const control = children as ReactElement<ElementProps>
  const { props } = control
  const trigger = partAttributes(handle, 'trigger', {}, props)
  const words = (
    <>
      {label}
      {shortcut ? (
        <kbd className="key" data-cap="">
          {shortcut}
        </kbd>
      ) : null}
    </>
  )
  // Who has heard the name of a button needn't hear it again: the keys are all there is to add.
  const isName = props['aria-label'] === label
  const heard = isHeard && (isName ? shortcut : words)
  const description = heard ? trigger['aria-describedby'] : undefined
  return (
    <>
      {cloneElement(control, {
        ...trigger,
        // The control stays what it is: a button that sends a form, a link, a field.
        type: props.type ?? (control.type === 'button' ? 'button' : undefined),
        'aria-describedby': joinClasses(props['aria-describedby'], description) || undefined,
      })}
      {shows ? (
        <OpenTooltip handle={handle} side={side} heard={isName ? shortcut : undefined}>
          {words}
        </OpenTooltip>
      ) : heard ? (
        <ClosedTooltip handle={handle} onNames={setNames}>
          {heard}
        </ClosedTooltip>
      ) : null}
    </>
  )
}

interface ClosedTooltipProps {
  handle: Handle
  /** Whether the control is called by these words, for want of a name of its own. */
  onNames(names: boolean): void
  children: ReactNode
}

/** The words alone: the control refers to them, so that they are heard where they aren't seen. */
function ClosedTooltip({ handle, onNames, children }: ClosedTooltipProps) {
  const { instance } = handle
  useLayoutEffect(() => instance.subscribe(() => onNames(tooltipIsLabel(instance.get()))), [instance, onNames])
  const words = (
    <div hidden role="tooltip" id={tooltipContentId(instance.id)}>
      {children}
    </div>
  )
  return portalTo(words, usePortalContainer())
}

interface OpenTooltipProps {
  handle: Handle
  side: TooltipSide
  /** In place of the words. */
  heard: string | undefined
  children: ReactNode
}

function OpenTooltip({ handle, side, heard, children }: OpenTooltipProps) {
  useLayoutEffect(() => {
    const trigger = handle.api.internal.triggerElement()
    if (!trigger) return
    const close = () => void handle.api.close({ focus: false })
    const { popup } = handle.api.internal
    const content = popup.element()
    // One that came for the keyboard may lie over what the pointer is meant for.
    if (content) content.style.pointerEvents = popup.opener() === 'hover' ? '' : 'none'
    const stops = [
      watchPlace(trigger, close),
      // Some controls open their popup when they are pressed, and not only when they are let go.
      listen(trigger, 'pointerdown', close),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [handle])
  return (
    <PrimitiveProvider handle={handle}>
      <TooltipContent
        className={joinClasses(classes.overlay, styles.tooltip)}
        aria-label={heard}
        side={side}
        sideOffset={6}
      >
        {children}
      </TooltipContent>
    </PrimitiveProvider>
  )
}
