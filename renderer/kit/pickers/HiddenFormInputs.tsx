import { type ReactNode, useSyncExternalStore } from 'react'
import type { PrimitiveHandle } from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'

function FormInput({ handle }: { handle: PrimitiveHandle }): ReactNode {
  return renderPart(handle, 'form-input', {}, {}, 'input')
}

function ValueInput({ handle, value }: { handle: PrimitiveHandle; value: string }): ReactNode {
  return renderPart(handle, 'value-input', { value }, {}, 'input')
}

/** Takes what is chosen into the form around: one value under the component's name, or one input for each. */
export function HiddenFormInputs({ handle }: { handle: PrimitiveHandle }): ReactNode {
  const { instance, api } = handle
  const keys = useSyncExternalStore<readonly string[]>(instance.subscribe.bind(instance), api.internal.serialized)
  const { multiple, name } = handle.state
  return (
    <>
      <FormInput handle={handle} />
      {/* Without a name, a form would pass over them. */}
      {multiple && name && keys.map((key) => <ValueInput key={key} handle={handle} value={key} />)}
    </>
  )
}
