/*
 * Ties a control to its label, description and error. `Field` creates the handle for the field's
 * state and puts a binding into `FieldControlContext`, from which a control takes its name, its
 * disabled state and its attributes. Changes of state reach the control through the binding's
 * `subscribe` and `version`. The other parts look for the handle themselves: without a field,
 * label and description become plain elements, and the error shows only on demand.
 */
import { type FC, type ReactNode, useId, useMemo } from 'react'
import { type FieldControlBinding, FieldControlContext } from '#renderer/kit/collection/fieldControl.ts'
import { allKitIds } from '#renderer/kit/core/parts/writeAttributes.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { type ElementProps, renderElement } from '#renderer/kit/core/react/elementProps.ts'
import { type PrimitiveHandle, useOptionalRootHandle } from '#renderer/kit/core/react/handle.ts'
import { partAttributes, renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import { storeRenderVersion } from '#renderer/kit/core/state/store.ts'
import { field } from './definition.ts'
import type { ErrorMatch, FieldOptions } from './state.ts'

export type FieldProps = PartElementProps<'div', FieldOptions>

export function Field({ name, disabled, invalid, ...props }: FieldProps): ReactNode {
  const handle = usePrimitive(field, { name, disabled, invalid })
  // Kept while its inputs stay the same, because a new context value would render each consumer
  // again with every render of the field. `invalid` is no input here: it goes to the handle above.
  const binding = useMemo(() => controlBinding(handle, name, Boolean(disabled)), [handle, name, disabled])
  return <FieldControlContext value={binding}>{renderPart(handle, 'root', {}, props, 'div')}</FieldControlContext>
}

function controlBinding(handle: PrimitiveHandle, name: string | undefined, disabled: boolean): FieldControlBinding {
  const { instance } = handle
  return {
    name,
    disabled,
    subscribe: (listener) => instance.subscribe(listener),
    version: () => storeRenderVersion(instance),
    props(own) {
      // Split off so that a name made only of the kit's own ids is not passed on as if the page
      // had given it. With a foreign id in it, `own` goes on whole, name included.
      const { 'aria-labelledby': labelledBy, ...given } = own
      // The kit names a control by its own parts only where nobody else does.
      const pageNames = labelledBy && !allKitIds(labelledBy)
      const part = { id: own.id, describedBy: own['aria-describedby'] }
      const props = partAttributes(handle, 'control', part, pageNames ? own : given)
      // `??=` fills a gap only: if no name came back from `partAttributes`, the control keeps the
      // one it arrived with.
      if (labelledBy) props['aria-labelledby'] ??= labelledBy
      // The control's own slot name replaces the one the field's part may have set.
      if (own['data-slot']) props['data-slot'] = own['data-slot']
      return props
    },
  }
}

// Parts --------------------------------------------------------------------------------------------------------------------

const parts = createParts(field, { label: 'label', description: 'p', error: 'div' })

/** Outside a field the parts are plain elements. */
const plain = (slot: string, tag: 'label' | 'p' | 'div', { render, ...props }: ElementProps) =>
  renderElement(tag, { 'data-slot': `field-${slot}`, ...props }, render, { message: '' })

const named = <Props,>(displayName: string, component: FC<Props>) => Object.assign(component, { displayName })

export type FieldLabelProps = PartElementProps<'label'>

export const FieldLabel = named('FieldLabel', (props: FieldLabelProps) =>
  useOptionalRootHandle(field) ? <parts.Label {...props} /> : plain('label', 'label', props),
)

export const FieldDescription = named('FieldDescription', (props: PartElementProps<'p'>) =>
  useOptionalRootHandle(field) ? <parts.Description {...props} /> : plain('description', 'p', props),
)

export type FieldErrorProps = PartElementProps<'div', { match?: ErrorMatch }>

const message = (state: { message: string }) => state.message

/** Without children: what the browser says is wrong. */
export const FieldError = named('FieldError', ({ match, id, children = message, ...props }: FieldErrorProps) => {
  // Has to stand before the early return: React needs the same hooks in the same order on each
  // render, whether or not a field is around.
  const ownId = `ui-sdk-${useId()}-error`
  // Without a field there is no state to match against, so only `match={true}` shows the error.
  if (!useOptionalRootHandle(field)) return match === true ? plain('error', 'div', { id, children, ...props }) : null
  // Errors with a `match` each get an id of their own, so several can stand in one field without
  // sharing one. Without `match` the id is left to the part, and an id from the page goes before
  // both.
  const partId = id ?? (match === undefined ? undefined : ownId)
  return (
    <parts.Error {...props} id={partId} match={match}>
      {children}
    </parts.Error>
  )
})
