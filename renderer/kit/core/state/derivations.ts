/** Keys that follow from options or from other keys. They are worked out together with the options, in one write. */
import type { PrimitiveContext, PrimitiveStore } from '#renderer/kit/core/types.ts'

type State = Record<string, unknown>
type Patch<S> = Partial<S> | null | undefined | void

interface Derivation {
  keys: readonly string[]
  fromOptions?(patch: Partial<State>, state: State, options: object): Patch<State>
  fromState?(state: State): Patch<State>
}

const derivations = new WeakMap<object, Derivation[]>()

function register(store: object, derivation: Derivation) {
  const known = derivations.get(store)
  if (known) known.push(derivation)
  else derivations.set(store, [derivation])
}

/** On each update of the options: `patch` is what the options have changed so far. */
export function deriveStateFromOptions<O extends object, S extends object>(
  ctx: Pick<PrimitiveContext<O, S>, 'store'>,
  keys: readonly (keyof S & string)[],
  derive: (patch: Partial<S>, state: S, options: O) => Patch<S>,
): void {
  register(ctx.store, { keys, fromOptions: derive as Derivation['fromOptions'] })
}

/** On each change, with `live: false` not on those that only touch live keys. */
export function deriveStateFromState<S extends object>(
  ctx: Pick<PrimitiveContext<never, S>, 'store'>,
  keys: readonly (keyof S & string)[],
  derive: (state: S) => Patch<S>,
  { live = true }: { live?: boolean } = {},
): void {
  const { store } = ctx
  register(store, { keys, fromState: derive as Derivation['fromState'] })
  store.subscribe((liveOnly) => {
    if (liveOnly && !live) return
    const derived = derive(store.get())
    if (derived) store.set(derived)
  })
}

/** When the page opens or closes a popup by its option: what changes together with `open`. */
export function onControlledOpenChange<O extends { open?: boolean }, S extends { open: boolean }>(
  ctx: Pick<PrimitiveContext<O, S>, 'store'>,
  keys: readonly (keyof S & string)[],
  derive: (open: boolean) => Patch<S>,
): void {
  deriveStateFromOptions(ctx, keys, (_, state, { open }) =>
    open === undefined || open === state.open ? undefined : derive(open),
  )
}

/** Completes what the options change by what follows from it. Nothing when nothing changes. */
export function applyDerivations<S extends object>(
  store: PrimitiveStore<S>,
  options: object,
  synced: Partial<S> | undefined,
  state: S,
): Partial<S> | undefined {
  const registered = derivations.get(store)
  if (!registered) return synced
  const patch: Partial<State> = { ...synced }
  for (const { keys, fromOptions, fromState } of registered) {
    if (fromState && !synced) continue
    const view = { ...state, ...patch } as S & State
    const derived = fromState ? store.view(view, () => fromState(view)) : fromOptions?.(patch, state as State, options)
    for (const key of keys) {
      if (derived && Object.hasOwn(derived, key)) patch[key] = derived[key]
      else if (fromState) patch[key] = view[key]
    }
  }
  return synced || Object.keys(patch).length ? (patch as Partial<S>) : undefined
}
