/** What the components of select and combobox do alike in React. */
import { type ComponentType, type ReactNode, useContext } from 'react'
import { publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import type { PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import type { ElementProps } from '#renderer/kit/core/react/elementProps.ts'
import { PrimitiveProvider, useRootHandle } from '#renderer/kit/core/react/handle.ts'
import { PopupHeaderContext, renderPopupHeader, renderWithViewport } from '#renderer/kit/core/react/popupPieces.ts'
import { PortalContainerContext, renderInPortal, usePortalContainer } from '#renderer/kit/core/react/portal.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import type { Loose, Primitive } from '#renderer/kit/core/types.ts'
import { learnItemLabels, useAnnounceMount } from '#renderer/kit/collection/childMount.tsx'
import { useFieldControl } from '#renderer/kit/collection/fieldControl.ts'
import { DefaultContent } from '#renderer/kit/pickers/DefaultContent.tsx'
import { HiddenFormInputs } from '#renderer/kit/pickers/HiddenFormInputs.tsx'
import type { ContentProps } from '#renderer/kit/popup/types.ts'
import type { PopupListOptions } from './popupListState.ts'

/**
 * What is neither the primitive, the popup, the children, the container nor `notInLabels` reaches
 * the primitive as an option.
 */
interface RootNeeds extends PopupListOptions {
  primitive: Primitive
  /** What shows the rows when they are data and the children show none. */
  popup: ComponentType
  /** Components whose text is no part of a row's name. */
  notInLabels: ReadonlySet<unknown>
  children?: ReactNode
}

/**
 * Sets up the handle, makes it known to the controller and to the parts below, and draws the
 * children, the default popup where it is wanted, and the hidden inputs that stand for the value
 * in a form.
 */
export function PopupListRoot({ primitive, popup: Popup, notInLabels, children, container, ...options }: RootNeeds) {
  const field = useFieldControl()
  // The root's own name wins over that of the field around it, but being disabled on either side
  // is enough: `disabled={false}` doesn't free a select within a disabled field.
  const handle = usePrimitive(primitive, {
    ...options,
    name: options.name ?? field?.name,
    disabled: options.disabled || field?.disabled,
  })
  publishControllerHandle(options.controller, handle)
  // Runs before the children are drawn, so that a trigger can name a default value at the first
  // render, though no row has ever been on the page.
  learnItemLabels(handle.api.internal, children, notInLabels)
  return (
    <PrimitiveProvider handle={handle}>
      <PortalContainerContext value={usePortalContainer(container)}>
        <DefaultContent wanted={options.items !== undefined} type={Popup} content={<Popup />}>
          {children}
        </DefaultContent>
      </PortalContainerContext>
      <HiddenFormInputs handle={handle} />
    </PrimitiveProvider>
  )
}

/**
 * Where a popup prop and an attribute of the div share a name, the popup's type counts, since its
 * keys are taken out of the div's.
 */
export interface ListPopupProps
  extends Omit<ContentProps, 'id' | 'initialFocus' | 'finalFocus'>,
    Omit<PartElementProps<'div'>, 'id' | keyof ContentProps> {}

interface PopupNeeds extends ListPopupProps {
  primitive: Primitive
  /** Props that only this component's popup has. */
  own?: Record<string, Loose>
}

/**
 * Everything that needs the popup's own handle and state happens in `Content`, which is handed to
 * the portal as an element.
 */
export function ListPopup(props: PopupNeeds): ReactNode {
  useAnnounceMount()
  return renderInPortal(<Content {...props} />, usePortalContainer(props.container))
}

/**
 * Separates what places the popup from what belongs on its element. A placement prop that isn't
 * taken out here would stay among the element's attributes.
 */
function Content({ primitive, own, render, keepMounted, container, ...props }: PopupNeeds): ReactNode {
  const { side, align, sideOffset, alignOffset, collisionPadding, arrowPadding, anchor, ...element } = props
  const place = { side, align, sideOffset, alignOffset, collisionPadding, arrowPadding, anchor, container }
  const handle = useRootHandle(primitive)
  const [, setHeader] = useContext(PopupHeaderContext)
  const draw = renderWithViewport(handle, render)
  // Puts the header before the children and hands both to `draw`, so the header lies within
  // whatever `renderWithViewport` makes of the content.
  const drawWithHeader = ({ children, ...given }: ElementProps, state: Loose) => {
    const all = (
      <>
        {/* On its way out the sheet keeps the room, but no longer what stood there. */}
        {renderPopupHeader(handle, state.open ? setHeader : null)}
        {children}
      </>
    )
    return draw({ ...given, children: all }, state)
  }
  // `own` is spread last and so wins over a placement prop of the same name.
  return renderPart(handle, 'content', { ...place, keepMounted, ...own }, { ...element, render: drawWithHeader })
}
