/**
 * The state of one component. Each change makes a new record, so that whoever kept the old one can compare. Everybody is
 * told before `set` returns; a listener may write again, and then the inner change is told first.
 */
import type {
  Cleanup,
  Fanout,
  Loose,
  PrimitiveInstance,
  PrimitiveStore,
  StoreListener,
} from '#renderer/kit/core/types.ts'
import { sameValue } from './equality.ts'

type State = Record<string, unknown>

/** Where an instance keeps its store, so that the functions below take either. */
export const storeKey = Symbol('store')

class Store implements PrimitiveStore<State> {
  state: State
  version = 0
  private readonly live: readonly string[]
  private readonly listeners = new Set<StoreListener>()
  private skipping: Map<object, Set<StoreListener>> | null = null
  private fanout: Fanout<State> | null = null

  private overlay: ((state: State) => Partial<State> | undefined) | null = null
  private overlaid: { state: State; overlay: Partial<State>; result: State } | null = null
  private following = false
  private viewed: State | null = null

  constructor(state: State, live: readonly string[]) {
    this.state = state
    this.live = live
  }

  get(): State {
    return this.viewed ?? (this.overlay ? this.followed() : this.state)
  }

  set(patch: Partial<State>, internal = false): void {
    if (this.overlay && !internal && !this.following) this.settleOverlay(patch)
    const changed: string[] = []
    for (const key in patch) if (!sameValue(patch[key], this.state[key])) changed.push(key)
    if (!changed.length) return
    const previous = this.state
    this.state = { ...previous, ...patch }
    const liveOnly = changed.every((key) => this.live.includes(key))
    this.tell(liveOnly, internal, changed, previous)
  }

  subscribe(listener: StoreListener): Cleanup {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  setFanout(hook: Fanout<State>): void {
    this.fanout = hook
  }

  follow(overlay: (state: State) => Partial<State> | undefined): void {
    this.overlay = overlay
  }

  view<Result>(state: State, run: () => Result): Result {
    const outer = this.viewed
    this.viewed = state
    try {
      return run()
    } finally {
      this.viewed = outer
    }
  }

  subscribeSkipping(skip: object, listener: StoreListener): Cleanup {
    return addToMultimap((this.skipping ??= new Map()), skip, listener)
  }

  touch(): void {
    this.tell(false, false, [], this.state)
  }

  private tell(liveOnly: boolean, internal: boolean, changed: readonly string[], previous: State) {
    if (!liveOnly) this.version++
    const notify = (listener: StoreListener) => listener(liveOnly, internal, changed)
    notifyAll(this.listeners, notify)
    if (this.skipping) {
      for (const [skip, group] of [...this.skipping]) {
        if (!changed.length || !changed.every((key) => Object.hasOwn(skip, key))) notifyAll(group, notify)
      }
    }
    this.fanout?.(changed, previous, notify)
  }

  /** The state as the overlay shows it: another record only while the overlay really differs. */
  private followed(): State {
    if (this.following) return this.state
    this.following = true
    let overlay: Partial<State> | undefined
    try {
      overlay = this.overlay?.(this.state)
    } finally {
      this.following = false
    }
    if (!overlay) return this.state
    const known = this.overlaid
    if (known?.state === this.state && known.overlay === overlay) return known.result
    const differs = Object.keys(overlay).some((key) => !sameValue(overlay[key], this.state[key]))
    const result = differs ? { ...this.state, ...overlay } : this.state
    this.overlaid = { state: this.state, overlay, result }
    return result
  }

  /** What everybody could read becomes true before something else is written over it. */
  private settleOverlay(patch: Partial<State>) {
    const followed = this.followed()
    if (followed === this.state) return
    this.set(Object.fromEntries(Object.entries(followed).filter(([key]) => !Object.hasOwn(patch, key))), true)
  }
}

/** A listener that leaves is told no more; one that joins meanwhile has already seen the new state. */
function notifyAll(listeners: Set<StoreListener>, notify: (listener: StoreListener) => void) {
  if (!listeners.size) return
  for (const listener of [...listeners]) if (listeners.has(listener)) notify(listener)
}

export const createPrimitiveStore = <S extends object>(state: S, live: readonly string[] = []) =>
  new Store(state as State, live) as PrimitiveStore<S>

type StoreOrInstance<S extends object = Loose> = PrimitiveStore<S> | PrimitiveInstance<object, S>

const innerStore = (of: StoreOrInstance) =>
  of instanceof Store ? of : (of as unknown as { [storeKey]: Store })[storeKey]

/** The state without anything laid over it. */
export const rawState = <S extends object>(of: StoreOrInstance<S>) => innerStore(of).state as S

/** Rises with each change that can make something render. */
export const storeRenderVersion = (of: StoreOrInstance) => innerStore(of).version

/** Makes everybody look again although no value changed. */
export const touchStore = (of: StoreOrInstance) => innerStore(of).touch()

/** Hears of every change but those whose keys are all in the skip record. */
export const subscribeSkipping = (of: StoreOrInstance, skip: object, listener: StoreListener): Cleanup =>
  innerStore(of).subscribeSkipping(skip, listener)

export function addToMultimap<Key, Value>(map: Map<Key, Set<Value>>, key: Key, value: Value): Cleanup {
  let values = map.get(key)
  if (!values) map.set(key, (values = new Set()))
  values.add(value)
  return () => {
    values.delete(value)
    if (!values.size && map.get(key) === values) map.delete(key)
  }
}
