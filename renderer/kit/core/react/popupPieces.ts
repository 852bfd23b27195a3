/** What popups may have around and above their content. */
import { createContext, createElement, type ReactNode, type Ref } from 'react'
import type { Loose } from '#renderer/kit/core/types.ts'
import { type ElementProps, type RenderProp, renderElement } from './elementProps.ts'
import type { PrimitiveHandle } from './handle.ts'
import { partAttributes, partPresent } from './renderPart.ts'

/** The popup's header element and its setter, for what belongs there and is rendered elsewhere. */
export const PopupHeaderContext = createContext<[Element | null, (el: Element | null) => void]>([null, () => {}])

/** Draws the content inside the viewport part while there is one: a sheet scrolls in it. */
export function renderWithViewport(handle: PrimitiveHandle, render?: RenderProp) {
  return (props: ElementProps, state: Loose): ReactNode => {
    const content = renderElement('div', props, render, state)
    if (!partPresent(handle, 'viewport')) return content
    // With a key, an element that was the content never becomes what is around it.
    return createElement('div', { key: 'viewport', ...partAttributes(handle, 'viewport') }, content)
  }
}

export function renderPopupHeader(handle: PrimitiveHandle, ref: Ref<Element>): ReactNode {
  if (!partPresent(handle, 'header')) return null
  return createElement('div', partAttributes(handle, 'header', {}, { ref }))
}
