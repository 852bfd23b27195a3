import type { ComponentPropsWithRef, ReactNode, RefObject } from 'react'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import type { RenderProp } from '#renderer/kit/core/react/elementProps.ts'
import {
  focusOption,
  PopupContent,
  PopupRoot,
  type PopupRootProps,
  PopupTrigger,
  type PopupTriggerProps,
} from '#renderer/kit/popup/popupParts.tsx'
import type { ContentProps } from '#renderer/kit/popup/types.ts'
import { popover } from './popover.ts'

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

type TriggerProps = PopupTriggerProps & Omit<ComponentPropsWithRef<'button'>, keyof PopupTriggerProps>

export const PopoverTrigger = (props: TriggerProps) => (
  <PopupTrigger primitive={popover} component={Parts.Trigger} {...props} />
)

type PartProps = ContentProps & {
  children?: ReactNode
  render?: RenderProp
} & Omit<ComponentPropsWithRef<'div'>, keyof ContentProps>

export const PopoverContentPart = (props: PartProps) => (
  <PopupContent primitive={popover} component={Parts.Content} {...props} />
)

type FocusRef = RefObject<HTMLElement | null>

interface WithFocusRefs extends Omit<PartProps, 'initialFocus' | 'finalFocus'> {
  initialFocus?: PartProps['initialFocus'] | FocusRef
  finalFocus?: PartProps['finalFocus'] | FocusRef
}

export const PopoverContent = ({ initialFocus, finalFocus, ...props }: WithFocusRefs) => (
  <PopoverContentPart {...props} initialFocus={focusOption(initialFocus)} finalFocus={focusOption(finalFocus)} />
)
