/** The parts of toasts, for a page that draws them itself. */
import { type ComponentPropsWithRef, createContext, type ReactNode, useContext, useId } from 'react'
import type { PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { type PrimitiveHandle, PrimitiveProvider } from '#renderer/kit/core/react/handle.ts'
import { renderInPortal } from '#renderer/kit/core/react/portal.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import { toast as primitive } from './definition.ts'
import type { ToastItem } from './stack.ts'
import type { ToastRegionOptions } from './toastController.ts'
import type { ToastButton, ToastRecord } from './toaster.ts'

/**
 * What each part inside a toast needs: the handle of the region it is rendered through, and the
 * record from which it takes its id and its content.
 */
interface ToastPlace {
  region: PrimitiveHandle
  toast: ToastRecord
}

const ToastContext = createContext<ToastPlace | null>(null)

/**
 * Throws rather than answering null, so callers can take `region` and `toast` apart at once.
 * `name` serves only the message, which thus points at the part that stands in the wrong place.
 */
function useToastPlace(name: string): ToastPlace {
  const place = useContext(ToastContext)
  if (!place) throw new Error(`${name} must be used inside <Toast>, in a <ToastRegion>.`)
  return place
}

// Region -----------------------------------------------------------------------------------------------------------------

interface RegionProps extends Omit<ToastRegionOptions, 'label'> {
  container?: Element | null
  /** Draws a toast. */
  children?(toast: ToastRecord, item: ToastItem): ReactNode
}

export type ToastRegionProps = RegionProps & Omit<ComponentPropsWithRef<'section'>, keyof RegionProps>

/**
 * Splits the props in two. What configures the toasts goes to the primitive, `aria-label` among it
 * as `label`, so it doesn't reach the element as a prop from here. Everything else, also
 * `children` and `ref`, goes on to the section.
 */
export function ToastRegion({
  toaster,
  side,
  align,
  maxVisible,
  expanded,
  shortcut,
  pendingAnnouncement,
  placed,
  container,
  'aria-label': label,
  ...props
}: ToastRegionProps): ReactNode {
  const options = { toaster, side, align, maxVisible, expanded, shortcut, pendingAnnouncement, placed, label }
  const handle = usePrimitive(primitive, options)
  return (
    <PrimitiveProvider handle={handle}>
      {renderInPortal(<RegionElement region={handle} {...props} />, container)}
    </PrimitiveProvider>
  )
}

/** The one in which a page shows its toasts. */
export const PlacedToastRegion = (props: ToastRegionProps) => <ToastRegion {...props} placed />

type DrawToast = NonNullable<RegionProps['children']>

interface RegionElementProps extends Omit<ComponentPropsWithRef<'section'>, 'children'> {
  region: PrimitiveHandle
  children?: DrawToast
}

/**
 * `children` here is a function that draws one toast, not something to render, so it must not
 * reach the element as it is. In its place goes `content`, which takes the toasts from the state
 * of the part and hands them to the list.
 */
function RegionElement({ region, children, ...props }: RegionElementProps): ReactNode {
  const content = ({ toasts }: { toasts: readonly ToastItem[] }) => (
    <ToastList region={region} items={toasts} draw={children ?? drawPlainly} />
  )
  return renderPart(region, 'region', {}, { ...props, children: content }, 'section')
}

const drawPlainly: DrawToast = (toast) => <DefaultToast toast={toast} />

interface ListProps {
  region: PrimitiveHandle
  items: readonly ToastItem[]
  draw: DrawToast
}

function ToastList({ region, items, draw }: ListProps): ReactNode {
  // The id as key keeps the element of a toast, with its focus and its transition, when newer
  // toasts move it to another place. The context around each one is what lets the parts do without
  // an id of their own.
  const children = items.map((item) => (
    <ToastContext key={item.toast.id} value={{ region, toast: item.toast }}>
      {draw(item.toast, item)}
    </ToastContext>
  ))
  return renderPart(region, 'list', {}, { children }, 'ol')
}

/**
 * Looks at the record only to decide which parts there are; title, description and action then
 * read their content from the context. A cancel button has no such way: its label and its handler
 * are passed by hand.
 */
function DefaultToast({ toast: { title, description, action, cancel } }: { toast: ToastRecord }) {
  return (
    <Toast>
      <div>
        {title && <ToastTitle />}
        {description && <ToastDescription />}
      </div>
      {action && <ToastAction />}
      {cancel && <ToastClose action={cancel.onCancel}>{cancel.label}</ToastClose>}
    </Toast>
  )
}

// A toast ----------------------------------------------------------------------------------------------------------------

export function Toast(props: PartElementProps<'li'>): ReactNode {
  const { region, toast } = useToastPlace('Toast')
  return renderPart(region, 'root', { id: toast.id }, props, 'li')
}

interface TextNeeds extends PartElementProps<'div'> {
  /** Of the toast. */
  of: 'title' | 'description'
  name: string
}

/**
 * Children given by the caller win over the text of the record. With neither, nothing is rendered,
 * so there is no empty element for the toast to refer to. The place is read first, so a part
 * outside a toast throws even when it has children.
 */
function ToastText({ of: slot, name, children, ...props }: TextNeeds): ReactNode {
  const place = useToastPlace(name)
  const content = children ?? place.toast[slot]
  return content ? (
    <TextElement {...place} slot={slot} element={props}>
      {content}
    </TextElement>
  ) : null
}

interface TextElementProps extends ToastPlace {
  slot: string
  element: PartElementProps<'div'>
  children: PartElementProps<'div'>['children']
}

const TextElement = ({ region, toast, slot, element, children }: TextElementProps): ReactNode =>
  renderPart(region, slot, { id: toast.id }, { ...element, children })

export const ToastTitle = (props: PartElementProps<'div'>) => <ToastText of="title" name="ToastTitle" {...props} />
export const ToastDescription = (props: PartElementProps<'div'>) => (
  <ToastText of="description" name="ToastDescription" {...props} />
)

type ActionProps = Pick<ToastButton, 'onAction' | 'dismiss'>

/** The one thing to do about it. */
export function ToastAction(props: PartElementProps<'button', ActionProps>): ReactNode {
  const { toast } = useToastPlace('ToastAction')
  // A caller's own `onAction` is enough for a button, even if the toast has no action.
  return toast.action || props.onAction ? <ActionElement {...props} /> : null
}

/**
 * `onAction` and `dismiss` go to the primitive as options and not to the element. The id from
 * `useId` belongs to this one button, so several in the same toast stay apart.
 */
function ActionElement({ onAction, dismiss, children, ...props }: PartElementProps<'button', ActionProps>): ReactNode {
  const { region, toast } = useToastPlace('ToastAction')
  const id = useId()
  const { action } = toast
  // An action with an address becomes a link. Otherwise the type is set, as a button without one
  // would submit a form around it.
  const element = action?.href ? { href: action.href } : { type: 'button' }
  return renderPart(
    region,
    'action',
    { id, toast: toast.id, onAction, dismiss },
    { ...element, ...props, children: children ?? action?.label },
    action?.href ? 'a' : 'button',
  )
}

interface CloseProps {
  action?: ToastButton['onAction']
}

export function ToastClose({ action, ...props }: PartElementProps<'button', CloseProps>): ReactNode {
  const { region, toast } = useToastPlace('ToastClose')
  const id = useId()
  return renderPart(region, 'close', { id, toast: toast.id, action }, { type: 'button', ...props }, 'button')
}
