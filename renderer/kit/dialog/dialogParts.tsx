import type { ComponentPropsWithRef, FC, ReactNode, RefObject } from 'react'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import type { RenderProp } from '#renderer/kit/core/react/elementProps.ts'
import {
  focusOption,
  PopupBackdrop,
  PopupContent,
  PopupRoot,
  type PopupRootProps,
  PopupShortcut,
  PopupTrigger,
  type PopupTriggerProps,
} from '#renderer/kit/popup/popupParts.tsx'
import type { ContentProps } from '#renderer/kit/popup/types.ts'
import { dialog } from './dialog.ts'
import type { DialogOptions } from './dialogController.ts'

type FocusRef = RefObject<HTMLElement | null>

type WithElement<Tag extends 'button' | 'div', Own> = Own & Omit<ComponentPropsWithRef<Tag>, keyof Own>

interface Rendered {
  children?: ReactNode
  render?: RenderProp
}

export type DialogProps = PopupRootProps & Omit<DialogOptions, keyof PopupRootProps>

export type DialogContentProps = WithElement<
  'div',
  Rendered & {
    initialFocus?: ContentProps['initialFocus'] | FocusRef
    finalFocus?: ContentProps['finalFocus'] | FocusRef
    keepMounted?: boolean
    container?: Element | null
  }
>

/** The components of one kind of dialog. */
export function createDialogParts(definition: typeof dialog, name: string) {
  const parts = createParts(definition, {
    trigger: 'button',
    backdrop: 'div',
    content: 'div',
    title: 'h2',
    description: 'p',
    close: 'button',
    shortcut: 'span',
  })
  const named = <Props,>(part: string, component: FC<Props>) => Object.assign(component, { displayName: name + part })

  return {
    Root: named('', (props: DialogProps) => <PopupRoot primitive={definition} {...props} />),
    Trigger: named('Trigger', (props: WithElement<'button', PopupTriggerProps>) => (
      <PopupTrigger primitive={definition} component={parts.Trigger} {...props} />
    )),
    Backdrop: named('Backdrop', (props: WithElement<'div', Rendered>) => (
      <PopupBackdrop component={parts.Backdrop} {...props} />
    )),
    Content: named('Content', ({ initialFocus, finalFocus, ...props }: DialogContentProps) => (
      <PopupContent
        primitive={definition}
        component={parts.Content}
        {...props}
        {...{ initialFocus: focusOption(initialFocus), finalFocus: focusOption(finalFocus) }}
      />
    )),
    Title: parts.Title,
    Description: parts.Description,
    Close: parts.Close,
    Shortcut: named('Shortcut', (props: WithElement<'div', { shortcut?: string }>) => (
      <PopupShortcut primitive={definition} component={parts.Shortcut} {...props} />
    )),
  }
}

const parts = createDialogParts(dialog, 'Dialog')

export const Dialog = parts.Root
export const DialogTrigger = parts.Trigger
export const DialogBackdrop = parts.Backdrop
export const DialogContent = parts.Content
export const DialogTitle = parts.Title
export const DialogDescription = parts.Description
export const DialogClose = parts.Close
export const DialogShortcut = parts.Shortcut
