/**
 * How a control learns of the field around it, which names it, describes it and shows what is wrong with it. The field
 * provides the context; every control asks `useFieldControl` and hands its element through `renderFieldControl`.
 */
import {
  cloneElement,
  createContext,
  createElement,
  type ElementType,
  Fragment,
  isValidElement,
  type ReactNode,
  useContext,
  useSyncExternalStore,
} from 'react'
import { type ElementProps, type RenderProp, renderElement } from '#renderer/kit/core/react/elementProps.ts'
import type { Cleanup, Loose } from '#renderer/kit/core/types.ts'

export interface FieldControlBinding {
  /** Takes the place of a name that the control doesn't have. */
  readonly name?: string
  readonly disabled: boolean
  /** The control's own props with what the field adds: ids of labels and messages, state, and a ref. */
  props(own: ElementProps): ElementProps
  subscribe(listener: () => void): Cleanup
  /** Another number whenever `props` may answer otherwise. */
  version(): number
}

export const FieldControlContext = createContext<FieldControlBinding | null>(null)

const neverChanges = () => () => {}

/** The binding to the field around. The control draws again when the field changes. */
export function useFieldControl(): FieldControlBinding | null {
  const binding = useContext(FieldControlContext)
  useSyncExternalStore(binding?.subscribe ?? neverChanges, () => binding?.version() ?? 0)
  return binding
}

/** For the `render` of the control's part. `extra` follows the element: the inputs that carry its value into a form. */
export function renderFieldControl(
  binding: FieldControlBinding | null,
  tag: ElementType,
  render?: RenderProp,
  extra?: ReactNode,
): RenderProp | undefined {
  if (!binding && !extra) return render
  return (props: ElementProps, state: Loose) => {
    const [own, drawn] = takeDescription(props, render)
    const element = renderElement(tag, binding ? binding.props(own) : own, drawn, state)
    return extra ? createElement(Fragment, null, element, extra) : element
  }
}

/** What a page's own element says about its description comes before the field's. */
function takeDescription(props: ElementProps, render?: RenderProp): [ElementProps, RenderProp | undefined] {
  if (!isValidElement<ElementProps>(render)) return [props, render]
  const { 'aria-describedby': description } = render.props
  if (!description) return [props, render]
  return [{ ...props, 'aria-describedby': description }, cloneElement(render, { 'aria-describedby': undefined })]
}
