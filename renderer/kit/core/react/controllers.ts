/** Parts rendered away from their root: both get the same controller object, and find each other through it. */
import { createElement, Fragment, type ReactNode, useCallback, useLayoutEffect, useSyncExternalStore } from 'react'
import type { Cleanup, Primitive } from '#renderer/kit/core/types.ts'
import { type PrimitiveHandle, PrimitiveProvider, useOptionalRootHandle } from './handle.ts'

interface Published {
  handle: PrimitiveHandle | null
  readonly listeners: Set<() => void>
}

const published = new WeakMap<object, Published>()

function entryOf(controller: object): Published {
  let entry = published.get(controller)
  if (!entry) published.set(controller, (entry = { handle: null, listeners: new Set() }))
  return entry
}

function publish(controller: object, handle: PrimitiveHandle | null) {
  const entry = entryOf(controller)
  if (entry.handle === handle) return
  entry.handle = handle
  for (const listener of [...entry.listeners]) listener()
}

/** A hook for the component that renders the root. */
export function usePublishedHandle(controller: object | null | undefined, handle: PrimitiveHandle): void {
  useLayoutEffect(() => {
    if (!controller) return
    publish(controller, handle)
    return () => {
      if (entryOf(controller).handle === handle) publish(controller, null)
    }
  }, [controller, handle])
}

export { usePublishedHandle as publishControllerHandle }

const neverChanges = (): Cleanup => () => {}

/** The handle published for the controller, else the other one. */
export function useControllerHandle(
  controller: object | null | undefined,
  fallback: PrimitiveHandle | null,
): PrimitiveHandle | null {
  const subscribe = useCallback(
    (listener: () => void) => {
      if (!controller) return neverChanges()
      const { listeners } = entryOf(controller)
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    [controller],
  )
  const found = useSyncExternalStore(subscribe, () => (controller ? entryOf(controller).handle : null))
  return found ?? fallback
}

interface ControllerRootProps {
  primitive: Primitive
  controller?: object | null
  /** Drawn while there is no root: a trigger is then a plain button. */
  fallback(): ReactNode
  children?: ReactNode
}

export function ControllerRoot({ primitive, controller, fallback, children }: ControllerRootProps): ReactNode {
  const handle = useControllerHandle(controller, useOptionalRootHandle(primitive))
  if (!handle) return fallback()
  return controller ? createElement(PrimitiveProvider, { handle }, children) : createElement(Fragment, null, children)
}
