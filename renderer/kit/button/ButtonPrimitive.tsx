/*
 * Draws a button whose state and presses the kit's `button` primitive looks after. The options go
 * to the primitive and the other props to the rendered part, while the press handler is added
 * last, when the element is drawn.
 */
import type { ComponentPropsWithRef, MouseEvent, ReactNode } from 'react'
import { type ElementProps, type RenderProp, renderElement } from '#renderer/kit/core/react/elementProps.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import type { ChangeSource, Loose } from '#renderer/kit/core/types.ts'
import { button, type ButtonOptions } from './button.ts'

type Options = Omit<ButtonOptions, 'action'>

export interface ButtonPrimitiveProps
  extends Options,
    Omit<ComponentPropsWithRef<'button'>, keyof Options | 'onClick'> {
  /** While a promise that it returns is on its way, the button is busy. */
  onClick?(event: MouseEvent<HTMLButtonElement>, details: { source: ChangeSource }): unknown
  render?: RenderProp
}

export function ButtonPrimitive({
  disabled,
  focusableWhenDisabled,
  type,
  pendingAnnouncement,
  onClick,
  render,
  ...props
}: ButtonPrimitiveProps): ReactNode {
  const handle = usePrimitive(button, { disabled, focusableWhenDisabled, type, pendingAnnouncement })
  const press = (event: MouseEvent<HTMLButtonElement>) => {
    // The result of `onClick` is handed back to the primitive, which needs it to know of a
    // promise.
    handle.api.internal.press(event.nativeEvent, (details) => onClick?.(event, details))
    // React's event doesn't notice when the native one is prevented later, so this is carried over
    // for handlers further up.
    if (event.nativeEvent.defaultPrevented) event.preventDefault()
  }
  // `onClick` comes after the spread, so `press` replaces any that the element brings.
  const draw = (element: ElementProps, state: Loose) =>
    renderElement('button', { ...element, onClick: press }, render, state)
  return renderPart(handle, 'root', {}, { ...props, render: draw }, 'button')
}
