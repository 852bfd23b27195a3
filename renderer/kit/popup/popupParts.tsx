/** What the components of all popups do alike in React. */
import { type ComponentType, createContext, type ReactNode, type RefObject, useContext, useMemo } from 'react'
import { ControllerRoot, publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import { toPascalCase } from '#renderer/kit/core/react/createParts.ts'
import { type ElementProps, type RenderProp, renderElement } from '#renderer/kit/core/react/elementProps.ts'
import { PrimitiveProvider, useOptionalRootHandle, useRootHandle } from '#renderer/kit/core/react/handle.ts'
import { renderWithViewport } from '#renderer/kit/core/react/popupPieces.ts'
import { PortalContainerContext, renderInPortal, usePortalContainer } from '#renderer/kit/core/react/portal.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import type { Loose, Primitive } from '#renderer/kit/core/types.ts'
import type { PopupOptions, TriggerProps } from './types.ts'

export interface PopupRootProps extends Omit<PopupOptions, 'onOpenChange'> {
  children?: ReactNode
  onOpenChange?(open: boolean): void
  /** Where backdrop and content are rendered. */
  container?: Element | null
  /** An object of the page. Triggers that get the same one work from anywhere. */
  controller?: object | null
}

interface RootNeeds extends PopupRootProps {
  primitive: Primitive
}

/**
 * The container is kept out of the options for the primitive and goes down to the parts by
 * context.
 */
export function PopupRoot({ primitive, children, container, onOpenChange, ...options }: RootNeeds) {
  // Passes on the open flag alone, whatever else the primitive hands over. Without a handler it
  // stays undefined.
  const told = onOpenChange && ((open: boolean) => onOpenChange(open))
  const handle = usePrimitive(primitive, { ...options, onOpenChange: told })
  // PopupTrigger gives its controller to ControllerRoot, so a trigger outside this tree can find
  // the handle through the same object.
  publishControllerHandle(options.controller, handle)
  return (
    <PrimitiveProvider handle={handle}>
      <PortalContainerContext value={usePortalContainer(container)}>{children}</PortalContainerContext>
    </PrimitiveProvider>
  )
}

export interface PopupTriggerProps extends TriggerProps {
  controller?: object | null
  render?: RenderProp
}

interface TriggerNeeds extends PopupTriggerProps {
  primitive: Primitive
  component: ComponentType<Loose>
}

/** The shortcut of the trigger around, which may have no popup to open. */
const TriggerContext = createContext<{ shortcut?: string } | null>(null)

/** While there is no popup to open, it is a button that does nothing. */
export function PopupTrigger({ primitive, component: Part, controller, ...props }: TriggerNeeds) {
  const { shortcut } = props
  // The context value keeps its identity while the shortcut is the same. A new object on each
  // render would make every PopupShortcut inside render again.
  const around = useMemo(() => ({ shortcut }), [shortcut])
  // The context lies around the fallback too, so a PopupShortcut in an idle trigger can tell that
  // case from being misplaced.
  return (
    <TriggerContext value={around}>
      <ControllerRoot primitive={primitive} controller={controller} fallback={() => <IdleTrigger {...props} />}>
        <Part {...props} />
      </ControllerRoot>
    </TriggerContext>
  )
}

interface ShortcutNeeds {
  primitive: Primitive
  component: ComponentType<Loose>
  shortcut?: string
}

/** Shows the keys of the trigger that it stands in or beside. */
export function PopupShortcut({ primitive, component: Part, ...props }: ShortcutNeeds) {
  const handle = useOptionalRootHandle(primitive)
  const around = useContext(TriggerContext)
  // Its own shortcut wins over that of the trigger around. Beside a trigger, rather than inside,
  // there is no context to take one from.
  if (handle) return <Part {...props} shortcut={props.shortcut ?? around?.shortcut} />
  // A trigger without a popup is around: there is nothing to show, but no mistake either. With
  // neither popup nor trigger, the part is misplaced and throws.
  if (around) return null
  const name = toPascalCase(primitive.name)
  throw new Error(`${name} parts must be used inside <${name}>.`)
}

/**
 * Payload, shortcut and focusableWhenDisabled are taken out here so that they don't end up as
 * attributes of the button.
 */
function IdleTrigger({
  disabled = false,
  focusableWhenDisabled,
  payload,
  shortcut,
  render,
  ...props
}: PopupTriggerProps) {
  // The order matters: props may replace the type, but not the two disabled attributes. A button
  // with the native disabled attribute can't take the focus, so with focusableWhenDisabled only
  // aria-disabled is set.
  const attributes: ElementProps = {
    type: 'button',
    ...props,
    disabled: disabled && !focusableWhenDisabled,
    'aria-disabled': disabled && focusableWhenDisabled ? true : undefined,
  }
  return renderElement('button', attributes, render, { open: false, disabled })
}

interface ContentNeeds {
  primitive: Primitive
  component: ComponentType<Loose>
  container?: Element | null
  render?: RenderProp
}

/** What lies behind a popup. */
export function PopupBackdrop({ component: Part, container, ...props }: Omit<ContentNeeds, 'primitive'>): ReactNode {
  return renderInPortal(<Part {...props} />, usePortalContainer(container))
}

export function PopupContent({ primitive, component: Part, container, render, ...props }: ContentNeeds): ReactNode {
  const handle = useRootHandle(primitive)
  // The caller's render is taken out of the props and reaches the part only as wrapped by
  // renderWithViewport.
  return renderInPortal(<Part {...props} render={renderWithViewport(handle, render)} />, usePortalContainer(container))
}

type FocusRef = RefObject<HTMLElement | null>

/** A ref tells its element at the moment when the focus moves. */
export const focusOption = <Option,>(
  option: Option | FocusRef,
): Exclude<Option, FocusRef> | (() => HTMLElement | null) =>
  isRef(option) ? () => option.current : (option as Exclude<Option, FocusRef>)

/**
 * A ref whose current is still null counts as well, since only the property is looked for.
 * Elements are ruled out by nodeType, and functions by typeof, so focusOption returns both
 * unchanged.
 */
const isRef = (value: unknown): value is FocusRef =>
  typeof value === 'object' && value !== null && 'current' in value && !('nodeType' in value)
