/*
 * Builds the set of React components that make up a dialog from a primitive definition, and
 * exports the set made for the plain dialog. Root, trigger, content and shortcut hand that
 * definition to the shared popup components; trigger, backdrop, content and shortcut also hand
 * over the generated part to draw with. Title, description and close are the generated parts as
 * they come. Since definition and name are parameters, another kind of dialog gets its own set
 * from another call.
 */
import type { FC, RefObject } from 'react'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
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
import { dialog } from './definition.ts'
import type { DialogOptions } from './dialogController.ts'

type FocusRef = RefObject<HTMLElement | null>

/**
 * `Omit` drops the options that the root props declare too, so for a shared key the type in
 * `PopupRootProps` holds, not an intersection of both.
 */
export type DialogProps = PopupRootProps & Omit<DialogOptions, keyof PopupRootProps>

/**
 * A ref is accepted here besides the forms that `ContentProps` knows. Both pass through
 * `focusOption` before they reach `PopupContent`.
 */
interface ContentOptions {
  initialFocus?: ContentProps['initialFocus'] | FocusRef
  finalFocus?: ContentProps['finalFocus'] | FocusRef
  keepMounted?: boolean
  container?: Element | null
}

export type DialogContentProps = PartElementProps<'div', ContentOptions>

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
  // Writes onto the component itself and returns the same function: with the name `Dialog`, the
  // part `Trigger` shows as `DialogTrigger` in React's tools.
  const named = <Props,>(part: string, component: FC<Props>) => Object.assign(component, { displayName: name + part })

  return {
    Root: named('', (props: DialogProps) => <PopupRoot primitive={definition} {...props} />),
    Trigger: named('Trigger', (props: PartElementProps<'button', PopupTriggerProps>) => (
      <PopupTrigger primitive={definition} component={parts.Trigger} {...props} />
    )),
    Backdrop: named('Backdrop', (props: PartElementProps<'div'>) => (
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
    Shortcut: named('Shortcut', (props: PartElementProps<'span', { shortcut?: string }>) => (
      <PopupShortcut primitive={definition} component={parts.Shortcut} {...props} />
    )),
  }
}

/**
 * Runs once, when the module loads, so that each component keeps its identity. Made anew during a
 * render, they would be new types to React, which would remount them and lose their state.
 */
const parts = createDialogParts(dialog, 'Dialog')

export const Dialog = parts.Root
export const DialogTrigger = parts.Trigger
export const DialogBackdrop = parts.Backdrop
export const DialogContent = parts.Content
export const DialogTitle = parts.Title
export const DialogDescription = parts.Description
export const DialogClose = parts.Close
export const DialogShortcut = parts.Shortcut
