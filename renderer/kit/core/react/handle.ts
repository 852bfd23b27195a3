/**
 * What a component holds of its instance. While it renders with new options, the handle already shows the state that they
 * will give; the instance gets them when React has put the page in place.
 */
import { createContext, createElement, type ReactNode, useContext } from 'react'
import type { Loose, Primitive, PrimitiveInstance } from '#renderer/kit/core/types.ts'

type State = Record<string, Loose>

/** New options that a render has used and the instance doesn't have yet. */
export interface Preview {
  options: object
  outers: PrimitiveHandle[]
  /** The state of the instance that the preview was worked out from. */
  base: State
  state: State | undefined
}

export class PrimitiveHandle<O extends object = Loose, S extends object = Loose, A extends object = Loose> {
  readonly primitive: Primitive<O, S, A>
  readonly instance: PrimitiveInstance<O, S, A>

  // What the binding remembers. React may drop a render that it has begun, and with it a preview that parts have shown.
  preview: Preview | null = null
  shownPreviews: Preview[] = []
  options: object = {}
  mounts = 0

  constructor(primitive: Primitive<O, S, A>, instance: PrimitiveInstance<O, S, A>) {
    this.primitive = primitive
    this.instance = instance
  }

  get state(): S {
    return handleState(this)
  }

  /** Reading it wakes the instance. */
  get api(): A {
    return this.instance.api
  }
}

export function handleState<S extends object>(handle: PrimitiveHandle<Loose, S>): S {
  const { instance, preview } = handle
  const state = instance.get()
  if (!preview) return state
  if (preview.base !== state) {
    preview.base = state
    preview.state = withinOuterViews(preview.outers, () => instance.preview(preview.options))
  }
  return (preview.state ?? state) as S
}

/** Runs the function while everybody sees the state of this handle, and the props of the parts around. */
export function withHandleView<S extends object, Result>(
  handle: PrimitiveHandle<Loose, S>,
  run: (state: S) => Result,
  shown?: Record<string, object>,
): Result {
  const { instance } = handle
  const state = handleState(handle)
  if (state === instance.get() && !shown) return run(state)
  return instance.view(state, () => run(state), shown)
}

/** The same handle with more on it. */
export function extendHandle<Handle extends PrimitiveHandle, Extra extends object>(
  handle: Handle,
  extra: Extra,
): Handle & Extra {
  return Object.create(handle, Object.getOwnPropertyDescriptors(extra))
}

// Options that refer to another component ------------------------------------------------------------------------------

const owners = new WeakMap<object, PrimitiveHandle>()

/** Marks an option value as another component's, so that whoever gets it sees what that one is about to show. */
export function withOuterHandle<Value extends object>(handle: PrimitiveHandle, value: Value): Value {
  owners.set(value, handle)
  return value
}

export function outerHandlesOf(options: object): PrimitiveHandle[] {
  const found: PrimitiveHandle[] = []
  for (const value of Object.values(options)) {
    const owner = typeof value === 'function' || (typeof value === 'object' && value) ? owners.get(value) : undefined
    if (owner && !found.includes(owner)) found.push(owner)
  }
  return found
}

export function withinOuterViews<Result>(outers: readonly PrimitiveHandle[], run: () => Result): Result {
  const [first, ...rest] = outers
  return first ? withHandleView(first, () => withinOuterViews(rest, run)) : run()
}

// Finding the root -----------------------------------------------------------------------------------------------------

type Props = Record<string, Loose>

export interface RootContext {
  handle: PrimitiveHandle
  /** By slot: the props of the enclosing part that provides them. */
  around: Record<string, Props>
  shown: Record<string, Props> | undefined
}

interface PrimitiveContexts {
  context: React.Context<RootContext | null>
  providing: Set<string>
  keyed: Set<string>
}

const contexts = new WeakMap<Primitive, PrimitiveContexts>()

export function primitiveContextOf(primitive: Primitive): PrimitiveContexts {
  let found = contexts.get(primitive)
  if (!found) {
    found = { context: createContext<RootContext | null>(null), providing: new Set(), keyed: new Set() }
    contexts.set(primitive, found)
  }
  return found
}

/** For a slot that an extension added: its props reach the parts inside. */
export function markProvidingSlot(primitive: Primitive, slot: string): void {
  primitiveContextOf(primitive).providing.add(slot)
}

const rootContexts = new WeakMap<PrimitiveHandle, RootContext>()

export function rootContextOf(handle: PrimitiveHandle): RootContext {
  let found = rootContexts.get(handle)
  if (!found) rootContexts.set(handle, (found = { handle, around: {}, shown: undefined }))
  return found
}

export function PrimitiveProvider({ handle, children }: { handle: PrimitiveHandle; children?: ReactNode }) {
  return createElement(primitiveContextOf(handle.primitive).context, { value: rootContextOf(handle) }, children)
}

export function useOptionalRootHandle<O extends object, S extends object, A extends object>(
  primitive: Primitive<O, S, A>,
): PrimitiveHandle<O, S, A> | null {
  return useContext(primitiveContextOf(primitive).context)?.handle ?? null
}

export function useRootHandle<O extends object, S extends object, A extends object>(
  primitive: Primitive<O, S, A>,
): PrimitiveHandle<O, S, A> {
  const handle = useOptionalRootHandle(primitive)
  if (!handle) throw new Error(`The ${primitive.name} parts must be used inside their root.`)
  return handle
}

/** The props of the nearest part of that slot around, when the slot provides them. */
export function useEnclosingPart(primitive: Primitive, slot: string): Props | undefined {
  return useContext(primitiveContextOf(primitive).context)?.around[slot]
}
