/*
 * Draws a text input, and a group that can hold it together with a clear button. `Input` gives its
 * value and change callback to a primitive, and takes from the field around it, if there is one,
 * what the page left out. The finished props then go to `renderPart`, which draws the element.
 */
import type { ReactNode } from 'react'
import { renderFieldControl, useFieldControl } from '#renderer/kit/collection/fieldControl.ts'
import { publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import { input, type InputOptions } from './inputElement.ts'
import { inputGroup } from './inputGroup.ts'

export type InputProps = PartElementProps<'input', InputOptions>

const nothing = () => {}

export function Input({ value, defaultValue, onValueChange, controller, render, ...props }: InputProps): ReactNode {
  const field = useFieldControl()
  // These four are taken out of `props`, so the callback and the controller do not land on the
  // element; `value` and `defaultValue` are added again below.
  const handle = usePrimitive(input, { value, defaultValue, onValueChange, controller })
  publishControllerHandle(controller, handle)
  // `||` passes over false, so an input with `disabled={false}` stays disabled inside a disabled
  // field. The name uses `??` instead: the input's own goes first.
  const disabled = props.disabled || field?.disabled || false
  const { readOnly, required } = props
  const element = {
    ...props,
    ...{ disabled, value, defaultValue },
    name: props.name ?? field?.name,
    // React wants to know that somebody answers for the value.
    onChange: props.onChange ?? (value === undefined ? undefined : nothing),
    render: renderFieldControl(field, 'input', render),
  }
  return renderPart(handle, 'root', { disabled, readOnly, required }, element, 'input')
}

const parts = createParts(inputGroup, { group: 'div', clear: 'button' })

export type InputGroupProps = PartElementProps<'div'>

export function InputGroup(props: InputGroupProps): ReactNode {
  const handle = usePrimitive(inputGroup, {})
  return renderPart(handle, 'group', {}, props, 'div')
}

export const InputClear = parts.Clear
