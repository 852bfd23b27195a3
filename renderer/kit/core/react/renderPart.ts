import {
  type ElementType,
  createElement,
  isValidElement,
  type ReactNode,
  type SyntheticEvent,
  useContext,
  useLayoutEffect,
  useState,
} from 'react'
import { partRef, slotHandlers } from '#renderer/kit/core/parts/attach.ts'
import { computePartAttributes, dropPageOverrides, isPartPresent } from '#renderer/kit/core/parts/attributes.ts'
import { EVENT_PROP_NAMES, isRenderedEvent } from '#renderer/kit/core/parts/events.ts'
import type { Part } from '#renderer/kit/core/parts/registry.ts'
import type { Attributes, Loose, Primitive } from '#renderer/kit/core/types.ts'
import {
  attributePropName,
  attrsToProps,
  type ElementProps,
  mergeProps,
  type RenderProp,
  renderElement,
} from './elementProps.ts'
import { PrimitiveHandle, primitiveContextOf, rootContextOf, withHandleView } from './handle.ts'
import { draftPart, notePageId, PartRendering, readerOf } from './partRendering.ts'

type Props = Record<string, Loose>

/**
 * Renders one part of a component. The part belongs to the handle, or to the nearest root of the primitive. It is a hook:
 * to be called while a component renders, on each render and in the same place.
 */
export { usePart as renderPart }

function usePart(
  of: PrimitiveHandle | Primitive,
  slot: string,
  partProps: Props,
  { render, ...given }: ElementProps & { render?: RenderProp } = {},
  tag: ElementType = 'div',
): ReactNode {
  const primitive = of instanceof PrimitiveHandle ? of.primitive : of
  const { context, providing, keyed } = primitiveContextOf(primitive)
  const around = useContext(context)
  const handle = of instanceof PrimitiveHandle ? of : around?.handle
  if (!handle) throw new Error(`The ${primitive.name} ${slot} part must be used inside its root.`)

  const rendering = usePartRendering()
  let root = around?.handle.instance === handle.instance ? around : rootContextOf(handle)
  if (providing.has(slot)) root = rendering.provide(root, slot, partProps, keyed.has(slot))

  const pages = isValidElement<ElementProps>(render) ? { ...given, ...render.props } : given
  const draft = draftPart(handle, slot, partProps, root.shown, pages.id)
  const { part, present, attrs } = draft

  useLayoutEffect(() => rendering.commit(draft))
  useLayoutEffect(() => {
    const unmount = rendering.mount(part)
    return () => {
      unmount()
      partRef(part)(null)
    }
  }, [part, rendering])

  if (!present) return null
  const element = withHandleView(
    handle,
    () => renderElement(tag, partElementProps(part, attrs, given, pages), render, readerOf(draft)),
    root.shown,
  )
  return root === around ? element : createElement(context, { value: root }, element)
}

/** A new wrapper around the same rendering makes React render again. */
function usePartRendering(): PartRendering {
  const [{ rendering }, renderAgain] = useState(() => ({ rendering: new PartRendering() }))
  rendering.renderAgain ??= () => renderAgain({ rendering })
  return rendering
}

/**
 * What a part's element gets: the page's props and the kit's, as one. `pages`: all that the page says about it, also on an
 * element of its own that draws the part.
 */
function partElementProps(part: Part, attrs: Attributes, given: ElementProps, pages = given): ElementProps {
  const { handlers, ref } = bindingOf(part)
  const kit = dropPageOverrides(attrs, (name) => (pages[attributePropName(name)] ?? null) !== null)
  const merged = mergeProps(handlers, given, attrsToProps(kit), { ref })
  if (pages.id !== undefined) merged.id = pages.id
  return merged
}

interface ReactBinding {
  handlers: ElementProps
  ref: (el: HTMLElement | null) => void
}

function bindingOf(part: Part): ReactBinding {
  part.bound ??= { handlers: handlerProps(part), ref: framedPartRef(part) } satisfies ReactBinding
  return part.bound as ReactBinding
}

function handlerProps(part: Part): ElementProps {
  const handlers = slotHandlers(part)
  const props: ElementProps = {}
  for (const type in handlers) {
    if (!isRenderedEvent(type)) continue
    const handle = handlers[type]!
    props[EVENT_PROP_NAMES[type]] = (event: SyntheticEvent<Element, Event>) => {
      handle(event.nativeEvent)
      if (event.nativeEvent.defaultPrevented) event.preventDefault()
    }
  }
  return props
}

/** React takes an element away and brings it back when a page's ref changes. The part notices nothing of it. */
function framedPartRef(part: Part): (el: HTMLElement | null) => void {
  let current: HTMLElement | null = null
  return (el) => {
    current = el
    if (el) partRef(part)(el)
    else queueMicrotask(() => current === null && partRef(part)(null))
  }
}

/** The state of a part, for a component that draws more than the part itself. */
export function usePartState(
  handle: PrimitiveHandle,
  slot: string,
  props: Props,
  shown?: Record<string, Props>,
): Props {
  const rendering = usePartRendering()
  const draft = draftPart(handle, slot, props, shown)
  const { part } = draft
  useLayoutEffect(() => rendering.commit(draft))
  useLayoutEffect(() => rendering.mount(part), [part, rendering])
  return readerOf(draft)
}

/** Whether the part would render. Not every component has every slot. */
export function partPresent(handle: PrimitiveHandle, slot: string, props: Props = {}): boolean {
  const part = handle.instance.part(slot, props) as Part
  if (!part.owner.slots[slot]) return false
  return withHandleView(handle, (state) => isPartPresent(part, props, state))
}

/** The props that make an element of the page's own this part, its ref included. */
export function partAttributes(
  handle: PrimitiveHandle,
  slot: string,
  props: Props = {},
  extra: ElementProps = {},
): ElementProps {
  const part = handle.instance.part(slot, props) as Part
  notePageId(part, extra.id)
  return withHandleView(handle, (state) => partElementProps(part, computePartAttributes(part, props, state), extra))
}
