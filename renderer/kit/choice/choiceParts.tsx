/** Check boxes, switches and radios without a look of their own. */
import { createContext, type ReactNode, useContext } from 'react'
import { type FieldControlBinding, renderFieldControl, useFieldControl } from '#renderer/kit/collection/fieldControl.ts'
import { publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import {
  type PrimitiveHandle,
  PrimitiveProvider,
  useOptionalRootHandle,
  useRootHandle,
  withOuterHandle,
} from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import { splitRootProps } from '#renderer/kit/pickers/rootProps.ts'
import { checkbox, type CheckboxOptions } from './checkboxDefinition.ts'
import { checkboxGroup, type CheckboxGroupOptions } from './checkboxGroup.ts'
import { radio } from './radioDefinition.ts'
import type { RadioGroupOptions, RadioProps as RadioOwnProps } from './radioController.ts'
import { switchDefinition, type SwitchOptions } from './switchDefinition.ts'

/**
 * value and disabled are passed for radios, where one handle serves many inputs. The other
 * controls leave them out.
 */
interface HiddenInputProps {
  handle: PrimitiveHandle
  slot?: string
  value?: string
  disabled?: boolean
}

/** Takes the choice into the form around. */
const HiddenInput = ({ handle, slot = 'input', ...props }: HiddenInputProps) =>
  renderPart(handle, slot, props, {}, 'input')

/** What a control takes from the field around when it has none of its own. */
const withField = <O extends { name?: string; disabled?: boolean }>(options: O, field: FieldControlBinding | null) => ({
  ...options,
  name: options.name ?? field?.name,
  disabled: options.disabled || field?.disabled,
})

// Switch and check box ----------------------------------------------------------------------------------------------------

export type SwitchRootProps = PartElementProps<'button', SwitchOptions>

/**
 * The field lends its name and disabled state before the handle is made, and afterwards wraps the
 * drawing. The caller's render is taken out of the element props and goes through
 * renderFieldControl, so that the field and the hidden input are added whichever element is drawn.
 */
export function SwitchRoot(props: SwitchRootProps): ReactNode {
  const field = useFieldControl()
  const [options, { render, ...element }] = splitRootProps(switchDefinition, props as SwitchOptions)
  const handle = usePrimitive(switchDefinition, withField(options, field))
  publishControllerHandle(options.controller, handle)
  const draw = renderFieldControl(field, 'button', render, <HiddenInput handle={handle} />)
  return renderPart(handle, 'root', {}, { ...element, render: draw }, 'button')
}

export const { Thumb: SwitchThumb } = createParts(switchDefinition, { thumb: 'span' })

/**
 * group is left out because CheckboxRoot finds it from the tree and sets it itself.
 */
export type CheckboxRootProps = PartElementProps<'button', Omit<CheckboxOptions, 'group'>>

export function CheckboxRoot(props: CheckboxRootProps): ReactNode {
  const around = useOptionalRootHandle(checkboxGroup)
  const field = useFieldControl()
  // Inside a group the field belongs to the group, which has already taken its name and disabled
  // state. Without this the box would be bound to that field as well.
  const binding = around ? null : field
  const [options, { render, ...element }] = splitRootProps(checkbox, props as CheckboxOptions)
  const group = around ? withOuterHandle(around, around.api) : undefined
  // group is written after the other options, so nothing in them can replace it.
  const handle = usePrimitive(checkbox, { ...withField(options, binding), group })
  publishControllerHandle(options.controller, handle)
  const draw = renderFieldControl(binding, 'button', render, <HiddenInput handle={handle} />)
  return renderPart(handle, 'root', {}, { ...element, render: draw }, 'button')
}

export const { Indicator: CheckboxIndicator } = createParts(checkbox, { indicator: 'span' })

export type CheckboxGroupRootProps = PartElementProps<'div', CheckboxGroupOptions>

export function CheckboxGroupRoot(props: CheckboxGroupRootProps): ReactNode {
  const field = useFieldControl()
  const [options, { render, ...element }] = splitRootProps(checkboxGroup, props as CheckboxGroupOptions)
  const handle = usePrimitive(checkboxGroup, withField(options, field))
  publishControllerHandle(options.controller, handle)
  // This input stands for the group in validation; the boxes inside bring their own inputs for
  // their values.
  const draw = renderFieldControl(field, 'div', render, <HiddenInput handle={handle} slot="group-input" />)
  return renderPart(handle, 'group', {}, { ...element, render: draw }, 'div')
}

// Radios ------------------------------------------------------------------------------------------------------------------

/** The field that the whole group is in. A radio in a field of its own is named and described by that one. */
const GroupField = createContext<FieldControlBinding | null>(null)

export type RadioGroupRootProps = PartElementProps<'div', RadioGroupOptions>

/**
 * One handle serves the whole group, and the radios inside reach it through the provider. The
 * field goes down beside it, even when it is null, so that a nested group without a field does not
 * see the one of an outer group.
 */
export function RadioGroupRoot(props: RadioGroupRootProps): ReactNode {
  const field = useFieldControl()
  const [options, { render, ...element }] = splitRootProps(radio, props as RadioGroupOptions)
  const handle = usePrimitive(radio, withField(options, field))
  publishControllerHandle(options.controller, handle)
  // No hidden input is handed over here, because each radio draws its own.
  const draw = renderFieldControl(field, 'div', render)
  return (
    <GroupField value={field}>
      <PrimitiveProvider handle={handle}>
        {renderPart(handle, 'group', {}, { ...element, render: draw }, 'div')}
      </PrimitiveProvider>
    </GroupField>
  )
}

export type RadioProps = PartElementProps<'button', RadioOwnProps>

export function Radio({ value, disabled, render, ...props }: RadioProps): ReactNode {
  // A radio makes no handle of its own but draws parts of the group's, told apart by the value in
  // own.
  const handle = useRootHandle(radio)
  const groupField = useContext(GroupField)
  const nearest = useFieldControl()
  // Compared by identity. A radio directly in the group finds the group's field again and takes
  // null; one wrapped in a field of its own finds another and uses it. Without this, the label and
  // description of the group would be bound to the radio too.
  const field = nearest === groupField ? null : nearest
  // Goes to both the hidden input and the visible button, so the two agree on value and disabled
  // state. The group's own disabled state is not mixed in here; that is in the handle.
  const own = { value, disabled: disabled || field?.disabled || false }
  const draw = renderFieldControl(field, 'button', render, <HiddenInput handle={handle} {...own} />)
  return renderPart(handle, 'root', own, { ...props, render: draw }, 'button')
}

export const { Indicator: RadioIndicator } = createParts(radio, { indicator: 'span' })
