import { type ReactNode, useSyncExternalStore } from 'react'
import type { ElementProps } from '#renderer/kit/core/react/elementProps.ts'
import type { PrimitiveHandle } from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'

/** React must not hold the value of this input: form reset and autofill write it too. */
const uncontrolled = ({ value, ...props }: ElementProps) => <input {...props} defaultValue={value} />

function FormInput({ handle }: { handle: PrimitiveHandle }): ReactNode {
  return renderPart(handle, 'form-input', {}, { render: uncontrolled })
}

function ValueInput({ handle, value }: { handle: PrimitiveHandle; value: string }): ReactNode {
  return renderPart(handle, 'value-input', { value }, {}, 'input')
}

/** Takes what is chosen into the form around: one value under the component's name, or one input for each. */
export function HiddenFormInputs({ handle }: { handle: PrimitiveHandle }): ReactNode {
  const { instance, api } = handle
  const keys = useSyncExternalStore<readonly string[]>(instance.subscribe.bind(instance), api.internal.serialized)
  return (
    <>
      <FormInput handle={handle} />
      {handle.state.multiple && keys.map((key) => <ValueInput key={key} handle={handle} value={key} />)}
    </>
  )
}
