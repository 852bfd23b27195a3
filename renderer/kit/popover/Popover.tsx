/*
 * Composes the popover parts into one ready-made panel: the given trigger element, then title,
 * description and children inside a styled content part. Side and align go to that content part,
 * while whatever else is passed goes on to the root, which holds the open state.
 */
import type { ReactElement, ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import type { ContentProps, PresentationOption } from '#renderer/kit/popup/types.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './popover.module.css'
import { PopoverContentPart, PopoverDescription, PopoverRoot, PopoverTitle, PopoverTrigger } from './popoverParts.tsx'

export interface PopoverProps {
  trigger: ReactElement
  title?: ReactNode
  description?: ReactNode
  children?: ReactNode
  side?: ContentProps['side']
  align?: ContentProps['align']
  /**
   * Left undefined, it changes nothing in the popover's state; false is a real value and is passed
   * on.
   */
  open?: boolean
  onOpenChange?(open: boolean): void
  presentation?: PresentationOption
}

/** A small panel beside the control that it belongs to. */
export function Popover({
  trigger,
  title,
  description,
  children,
  side = 'bottom',
  align = 'center',
  ...options
}: PopoverProps) {
  // Title and description get a part only when they are given, so an empty string leaves no empty
  // heading behind.
  return (
    <PopoverRoot {...options}>
      <PopoverTrigger render={trigger} />
      <PopoverContentPart
        className={joinClasses(classes.overlay, classes.anchored, styles.popover)}
        side={side}
        align={align}
        sideOffset={8}
      >
        {title && <PopoverTitle className={styles.title}>{title}</PopoverTitle>}
        {description && <PopoverDescription className={styles.description}>{description}</PopoverDescription>}
        {children}
      </PopoverContentPart>
    </PopoverRoot>
  )
}
