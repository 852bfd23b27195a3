/*
 * Binds the popover primitive to React. createParts makes the plain elements; title, description,
 * close, arrow and shortcut are exported as they are, while root, trigger and content go through
 * the shared popup components, which receive the primitive and the part to render.
 */
import type { RefObject } from 'react'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import {
  focusOption,
  PopupContent,
  PopupRoot,
  type PopupRootProps,
  PopupTrigger,
  type PopupTriggerProps,
} from '#renderer/kit/popup/popupParts.tsx'
import type { ContentProps } from '#renderer/kit/popup/types.ts'
import { popover } from './definition.ts'

/**
 * The keys match slot names of the definition; the values are the elements rendered by default.
 */
const Parts = createParts(popover, {
  trigger: 'button',
  content: 'div',
  title: 'h2',
  description: 'p',
  close: 'button',
  arrow: 'div',
  shortcut: 'span',
})

export const PopoverTitle = Parts.Title
export const PopoverDescription = Parts.Description
export const PopoverClose = Parts.Close
export const PopoverArrow = Parts.Arrow
export const PopoverShortcut = Parts.Shortcut

export const PopoverRoot = (props: PopupRootProps) => <PopupRoot primitive={popover} {...props} />

export const PopoverTrigger = (props: PartElementProps<'button', PopupTriggerProps>) => (
  <PopupTrigger primitive={popover} component={Parts.Trigger} {...props} />
)

type PartProps = PartElementProps<'div', ContentProps>

export const PopoverContentPart = (props: PartProps) => (
  <PopupContent primitive={popover} component={Parts.Content} {...props} />
)

/**
 * Lets callers pass a ref directly as the element to focus.
 */
type FocusRef = RefObject<HTMLElement | null>

interface WithFocusRefs extends Omit<PartProps, 'initialFocus' | 'finalFocus'> {
  initialFocus?: PartProps['initialFocus'] | FocusRef
  finalFocus?: PartProps['finalFocus'] | FocusRef
}

/**
 * Refs are turned into focus options here, before PopoverContentPart sees them, since that part
 * takes only the forms in ContentProps.
 */
export const PopoverContent = ({ initialFocus, finalFocus, ...props }: WithFocusRefs) => (
  <PopoverContentPart {...props} initialFocus={focusOption(initialFocus)} finalFocus={focusOption(finalFocus)} />
)
