/*
 * Binds the toolbar primitive to React. `ToolbarRoot` splits its props into options and element
 * attributes, makes the handle from the options and renders the root with it; the parts made by
 * `createParts` go inside. `toolbarOption` leads the other way, from an existing handle to a
 * getter of its roving scope that another component can take as an option.
 */
import type { ReactNode } from 'react'
import { publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { type PrimitiveHandle, withOuterHandle } from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import { splitRootProps } from '#renderer/kit/pickers/rootProps.ts'
import type { RovingScope } from './rovingScope.ts'
import { toolbar, type ToolbarOptions } from './toolbar.ts'

export const {
  Button: ToolbarButton,
  Link: ToolbarLink,
  Input: ToolbarInput,
  Group: ToolbarGroup,
  Separator: ToolbarSeparator,
} = createParts(toolbar, { button: 'button', link: 'a', input: 'input', group: 'div', separator: 'div' })

export type ToolbarRootProps = PartElementProps<'div', ToolbarOptions>

/** Toggles and toggle groups inside rove with the toolbar. */
export function ToolbarRoot(props: ToolbarRootProps): ReactNode {
  const [options, elementProps] = splitRootProps(toolbar, props as ToolbarOptions)
  const handle = usePrimitive(toolbar, options)
  publishControllerHandle(options.controller, handle)
  return renderPart(handle, 'root', {}, elementProps, 'div')
}

/**
 * Weak keys let an entry go with its handle, although the getter stored under it refers to that
 * handle.
 */
const scopes = new WeakMap<PrimitiveHandle, () => RovingScope>()

/** The toolbar's scope as an option of another component: the same getter for as long as the toolbar lives. */
export function toolbarOption(handle: PrimitiveHandle | null): (() => RovingScope) | undefined {
  // Without a toolbar there is no scope to share, and undefined leaves the other component's
  // option unset.
  if (!handle) return undefined
  let scope = scopes.get(handle)
  if (!scope) scopes.set(handle, (scope = withOuterHandle(handle, () => handle.api.internal.scope)))
  return scope
}
