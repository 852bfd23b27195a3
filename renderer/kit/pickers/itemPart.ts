import type { ReactNode } from 'react'
import type { PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { useEnclosingPart, useRootHandle } from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import type { Primitive } from '#renderer/kit/core/types.ts'
import type { ItemMeta } from '#renderer/kit/collection/rows.ts'

export interface ItemProps extends PartElementProps<'div', Omit<ItemMeta, 'group'>> {}

/**
 * Renders the row of a list component. It is known by its value: an `id` that the page gives is only its element's. Like
 * `renderPart` it is a hook.
 */
export { useItemPart as renderItemPart }

function useItemPart(primitive: Primitive, props: ItemProps): ReactNode {
  const { value, label, keywords, disabled, index, ...element } = props
  const handle = useRootHandle(primitive)
  const group = useEnclosingPart(primitive, 'group')?.id
  const id = handle.api.internal.keyOf(value)
  return renderPart(handle, 'item', { id, value, label, keywords, disabled, index, group }, element)
}
