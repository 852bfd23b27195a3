/*
 * Binds the toggle and the toggle group to React. Options are split from element props, a handle
 * is made from them, published to the optional controller and rendered as one element. A group
 * looks for a toolbar around it, a toggle for both, and what they find is passed on as an option,
 * which is why the prop types leave `group` and `toolbar` out.
 */
import { type ReactNode, useMemo } from 'react'
import { publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { useOptionalRootHandle, withOuterHandle } from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import { splitRootProps } from '#renderer/kit/pickers/rootProps.ts'
import { toggle, type ToggleOptions } from './toggle.ts'
import { toggleGroup, type ToggleGroupOptions } from './toggleGroup.ts'
import { toolbar } from './toolbar.ts'
import { toolbarOption } from './toolbarParts.tsx'

export const { Icon: ToggleIcon } = createParts(toggle, { icon: 'span' })

export type ToggleGroupProps = PartElementProps<'div', Omit<ToggleGroupOptions, 'toolbar'>>

export function ToggleGroup(props: ToggleGroupProps): ReactNode {
  const [options, elementProps] = splitRootProps(toggleGroup, props as ToggleGroupOptions)
  const handle = usePrimitive(toggleGroup, { ...options, toolbar: toolbarOption(useOptionalRootHandle(toolbar)) })
  publishControllerHandle(options.controller, handle)
  return renderPart(handle, 'group', {}, elementProps, 'div')
}

export type ToggleProps = PartElementProps<'button', Omit<ToggleOptions, 'group' | 'toolbar' | 'id'>>

/** A toggle of its own, or one of the group or toolbar around it. */
export function Toggle(props: ToggleProps): ReactNode {
  const [options, elementProps] = splitRootProps(toggle, props as ToggleOptions)
  const around = useOptionalRootHandle(toggleGroup)
  // Memoized so that the `group` option keeps its identity until another group is around.
  // Undefined, not a function, marks a toggle without a group.
  const group = useMemo(() => (around ? withOuterHandle(around, () => around.api) : undefined), [around])
  const handle = usePrimitive(toggle, { ...options, group, toolbar: toolbarOption(useOptionalRootHandle(toolbar)) })
  publishControllerHandle(options.controller, handle)
  return renderPart(handle, 'root', {}, elementProps, 'button')
}

/**
 * The same component under a second name: it finds its group by itself.
 */
export { Toggle as ToggleGroupItem }
