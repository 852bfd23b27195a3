import { useEffect, useId, useLayoutEffect, useState } from 'react'
import { type Instance, startInstance, stopInstance } from '#renderer/kit/core/parts/instance.ts'
import { withoutAutoStart } from '#renderer/kit/core/parts/lifecycle.ts'
import { callbackName } from '#renderer/kit/core/state/change.ts'
import type { Loose, Primitive } from '#renderer/kit/core/types.ts'
import { outerHandlesOf, type Preview, PrimitiveHandle, withinOuterViews } from './handle.ts'
import { checkAllParts } from './partRendering.ts'

/** Gives a component its one instance, which gets the options of each render once that render is on the page. */
export function usePrimitive<O extends object, S extends object, A extends object>(
  primitive: Primitive<O, S, A>,
  given: O,
): PrimitiveHandle<O, S, A> {
  const id = `ui-sdk-${useId()}`
  const [handle, replaceHandle] = useState(() => createHandle(primitive, given, id))
  const options = { ...given, id }
  const preview = previewOf(handle, options)
  handle.preview = preview

  useLayoutEffect(() => {
    startInstance(handle.instance)
    applyOptions(handle, options, preview)
  })

  useEffect(() => {
    handle.mounts++
    stay(handle)
    if (instanceOf(handle).destroyed) replaceHandle(() => revive(handle, id))
    return () => {
      handle.mounts--
      queueMicrotask(() => leave(handle))
    }
  }, [handle, id])

  return handle
}

function createHandle<O extends object, S extends object, A extends object>(
  primitive: Primitive<O, S, A>,
  given: O,
  id: string,
): PrimitiveHandle<O, S, A> {
  // The controller comes with the first update: an instance that React throws away must not be attached.
  const instance = withoutAutoStart(() => primitive({ ...given, id, controller: undefined }))
  return new PrimitiveHandle(primitive, instance)
}

function previewOf({ instance }: PrimitiveHandle, options: object): Preview | null {
  const outers = outerHandlesOf(options)
  const state = withinOuterViews(outers, () => instance.preview(options))
  return state ? { options, outers, base: instance.get(), state } : null
}

function applyOptions(handle: PrimitiveHandle, options: object, preview: Preview | null) {
  const outdated = handle.shownPreviews.some((shown) => shown !== preview)
  handle.options = options
  if (handle.shownPreviews.length) handle.shownPreviews = []
  if (handle.preview === preview) handle.preview = null
  withinOuterViews(preview?.outers ?? outerHandlesOf(options), () => handle.instance.setOptions(options))
  if (outdated) checkAllParts(handle.instance)
}

// The end of an instance -----------------------------------------------------------------------------------------------

const instanceOf = ({ instance }: PrimitiveHandle) => instance as Instance

/** Unmounted, but still to be seen: on its way out, or in a part of the page that React keeps hidden. */
const leaving = new Set<PrimitiveHandle>()
let sweep: ReturnType<typeof setInterval> | undefined

/** Held weakly: an instance leads back to its handle, which would then never be collected. */
const collected = new FinalizationRegistry<WeakRef<Instance>>((instance) => instance.deref()?.destroy())

function stay(handle: PrimitiveHandle) {
  leaving.delete(handle)
  collected.unregister(handle)
}

/** React unmounts and mounts again within one task, for instance to find faults: that is no end. */
function leave(handle: PrimitiveHandle) {
  const instance = instanceOf(handle)
  if (handle.mounts > 0 || instance.destroyed) return
  stopInstance(instance)
  if (!instance.el) collected.register(handle, new WeakRef(instance), handle)
  else if (!instance.el.isConnected) instance.destroy()
  else {
    leaving.add(handle)
    sweep ??= setInterval(destroyWhoLeft, 1000)
  }
}

function destroyWhoLeft() {
  for (const handle of leaving) {
    const instance = instanceOf(handle)
    if (instance.el?.isConnected) continue
    leaving.delete(handle)
    instance.destroy()
  }
  if (leaving.size) return
  clearInterval(sweep)
  sweep = undefined
}

/** A new instance that goes on where the old one ended, in all that the page doesn't control. */
function revive<O extends object, S extends object, A extends object>(
  { primitive, instance, options }: PrimitiveHandle<O, S, A>,
  id: string,
): PrimitiveHandle<O, S, A> {
  const given = { ...options } as Record<string, Loose>
  for (const [key, value] of Object.entries(instance.get())) {
    const name = `default${callbackName(key, '').slice(2)}`
    if (name in primitive.options && given[key] === undefined) given[name] = value
  }
  return createHandle(primitive, given as O, id)
}
