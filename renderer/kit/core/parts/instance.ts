/** One live component: its store, its parts, and its api, which may be built late. */
import { PrimitiveObserver, runSilently } from '#renderer/kit/core/state/change.ts'
import { applyDerivations } from '#renderer/kit/core/state/derivations.ts'
import { sameValue } from '#renderer/kit/core/state/equality.ts'
import { runWithSource } from '#renderer/kit/core/state/source.ts'
import { createPrimitiveStore, rawState, storeKey } from '#renderer/kit/core/state/store.ts'
import type {
  ChangeSource,
  Cleanup,
  Loose,
  PartRecord,
  PrimitiveContext,
  PrimitiveDefinition,
  PrimitiveExtension,
  PrimitiveInstance,
  PrimitiveStore,
  SlotTable,
  StoreListener,
} from '#renderer/kit/core/types.ts'
import { collectStarts, runStop, type Start } from './lifecycle.ts'
import { PartRegistry, partKey } from './registry.ts'

type Options = Record<string, Loose>
type State = Record<string, Loose>
type OptionsListener = (options: Options, patch: Partial<State> | undefined) => ChangeSource | void

/** Whoever drives a component from outside its root passes an object with these methods as `controller`. */
const attachKey = Symbol.for('ui-sdk.controller.attach')
const detachKey = Symbol.for('ui-sdk.controller.detach')
/**
 * Both methods are optional. Their symbols are in the global registry, so a controller can offer
 * them without importing this module.
 */
type Controller = { [attachKey]?(api: object): void; [detachKey]?(api: object): void } | null | undefined

export class Instance implements PrimitiveInstance {
  readonly id: string
  readonly definition: PrimitiveDefinition
  readonly store: PrimitiveStore<State>
  readonly registry: PartRegistry
  readonly [storeKey]: PrimitiveStore<State>

  private options: Options
  private built: object | null = null
  private controller: Controller
  private starts: Start[]
  /**
   * Null means not running. While running it is an array, even an empty one; `start`, `wake` and
   * `bindController` go by that.
   */
  private stops: unknown[] | null = null
  private readonly optionsListeners: OptionsListener[] = []
  private readonly destroyListeners: (() => void)[] = []
  private readonly extensions: PrimitiveExtension[] = []
  private shownProps: Record<string, Loose> | null = null
  destroyed = false
  /** One of its elements on the page: what has been seen ends only when it has left. */
  el: HTMLElement | null = null

  constructor(definition: PrimitiveDefinition, slots: SlotTable, options: Options) {
    this.definition = definition
    this.options = options
    this.id = options.id ?? ''
    const { state, sync, live } = definition
    this.store = createPrimitiveStore({ ...state(options), ...sync?.(options) }, live as string[] | undefined)
    this[storeKey] = this.store
    this.registry = new PartRegistry(this, slots)
    // Comes last, because `build` hands `store` and `registry` to the definition's `api`. Asleep,
    // there is nothing to start yet; `wake` adds it.
    this.starts = definition.asleep?.(options) ? [] : this.build()
  }

  get name() {
    return this.definition.name
  }

  get(): State {
    return this.store.get()
  }

  subscribe(listener: StoreListener): Cleanup {
    return this.store.subscribe(listener)
  }

  // The api, and sleep -------------------------------------------------------------------------------------------------

  get sleeps() {
    return this.built === null
  }

  /**
   * Merely reading this wakes a sleeping instance; `sleeps` tells without doing so.
   */
  get api(): Loose {
    if (!this.built) this.wake()
    return this.built
  }

  private build(): Start[] {
    const { result, starts } = collectStarts(() => this.definition.api(this.context()))
    this.built = result as object
    // Taken here, so that `setOptions`, which may wake the instance first, then sees no difference
    // and doesn't attach the same controller twice.
    this.controller = this.options.controller
    return starts
  }

  /**
   * Catches up with what `start` could not do while there was no api. The new starts are kept for
   * later restarts and, if the instance is running, run at once, before the controller gets the
   * api. Waiting bindings come last.
   */
  private wake() {
    const starts = this.build()
    this.starts.push(...starts)
    if (this.stops) {
      this.stops.push(...starts.map((start) => start()))
      this.controller?.[attachKey]?.(this.built!)
    }
    this.registry.runWaiting()
  }

  private context(): PrimitiveContext {
    const { id, definition, store, registry } = this
    return {
      id,
      label: definition.label ?? definition.name,
      store,
      options: () => this.options,
      onOptions: (listener) => void this.optionsListeners.push(listener),
      onDestroy: (run) => void this.destroyListeners.push(run),
      parts: () => registry.parts.values(),
      element: (slot, key) => registry.element(slot, key),
      // Props given to `view` win over the registered ones only if their key matches: while an
      // item with key 'x' is shown, asking for 'y' still reads the registry.
      props: (slot, key = '') => {
        const shown = this.shownProps?.[slot]
        return shown && partKey(shown) === key ? shown : registry.parts.get(`${slot}:${key}`)?.props
      },
    }
  }

  // Lifecycle ----------------------------------------------------------------------------------------------------------

  start() {
    if (this.stops || this.destroyed) return
    this.stops = []
    for (const start of this.starts) this.stops.push(start())
    this.stops.push(this.registerWithObserver())
    if (this.built) this.controller?.[attachKey]?.(this.built)
  }

  private registerWithObserver() {
    return PrimitiveObserver.add?.(this, this.registry.parts, this.definition)
  }

  stop() {
    const { stops } = this
    if (!stops) return
    // Cleared first, so that a stop function that calls `stop` again finds nothing to do. They run
    // in the order they were added, not in reverse.
    this.stops = null
    for (const stop of stops) runStop(stop)
    if (this.built) this.controller?.[detachKey]?.(this.built)
  }

  forget() {
    this.stop()
    this.starts = []
  }

  /** Made inside another instance, this one works as long as that one does. */
  startWith(): Start {
    return () => {
      this.start()
      return () => this.stop()
    }
  }

  /**
   * The flag is set first, so neither a second call nor a later `start` gets through. The
   * listeners run after the stops, and silently: a commit they report reaches no observer.
   */
  destroy() {
    if (this.destroyed) return
    this.destroyed = true
    this.forget()
    runSilently(() => {
      for (const run of this.destroyListeners) run()
    })
  }

  // Options ------------------------------------------------------------------------------------------------------------

  private withId(options: Options): Options {
    // The id stays the one given at creation, whatever later options say. An object that already
    // has it is passed on uncopied.
    return options.id === this.id ? options : { ...options, id: this.id }
  }

  private patchOf(options: Options, state: State): Partial<State> | undefined {
    return applyDerivations(this.store, options, this.definition.sync?.(options), state)
  }

  /**
   * The options are stored before waking, because `build` reads them. Listeners see the patch and
   * may name the source of the change; the last one named wins. If waking or a listener has
   * replaced the raw state meanwhile, the patch is derived again, as the first one rests on an
   * outdated state.
   */
  setOptions(given: Options) {
    const before = rawState(this.store)
    const options = this.withId(given)
    this.options = options
    if (!this.built && !this.definition.asleep?.(options)) this.wake()
    let patch = this.patchOf(options, before)
    let source: ChangeSource | undefined
    for (const listener of this.optionsListeners) source = listener(options, patch) ?? source
    if (this.built && options.controller !== this.controller) this.bindController(options.controller)
    const now = rawState(this.store)
    if (now !== before) patch = this.patchOf(options, now)
    if (patch) runWithSource(source, () => this.store.set(patch, true))
  }

  /**
   * The old controller is detached even while stopped, so it can hear that twice: from `stop` and
   * from here. The new one is attached only while running; otherwise `start` does it.
   */
  private bindController(controller: Controller) {
    this.controller?.[detachKey]?.(this.built!)
    this.controller = controller
    if (this.stops) controller?.[attachKey]?.(this.built!)
  }

  /**
   * Writes nothing. Undefined means that the options would leave every derived value as it is.
   */
  preview(given: Options): State | undefined {
    const state = this.store.get()
    const patch = this.patchOf(this.withId(given), state)
    for (const key in patch) if (!sameValue(patch[key], state[key])) return { ...state, ...patch }
    return undefined
  }

  startState(options: Options): State {
    return this.definition.state(this.withId(options))
  }

  /**
   * Reuses the last patch while the options object and the state are both the same, so options
   * mutated in place go unnoticed. Once destroyed, it no longer calls `read` and repeats the last
   * patch; explicit options are still worked out, past the cache.
   */
  follow(read: () => Options) {
    let last: { options: Options; state: State; patch: Partial<State> | undefined } | undefined
    const reader = (state = rawState(this.store), explicit?: Options) => {
      if (explicit) return this.patchOf(this.withId(explicit), state)
      if (this.destroyed) return last?.patch
      const options = read()
      if (last?.options !== options || last.state !== state) {
        last = { options, state, patch: this.patchOf(this.withId(options), state) }
      }
      return last.patch
    }
    this.store.follow(reader)
    return reader
  }

  // Parts --------------------------------------------------------------------------------------------------------------

  part(slot: string, props?: object, transient?: boolean): PartRecord {
    return this.registry.part(slot, props, transient)
  }

  /**
   * The outer props come back even if `run` throws, so views can nest.
   */
  view<Result>(state: State, run: () => Result, partProps?: Record<string, object>): Result {
    const outer = this.shownProps
    this.shownProps = partProps ?? null
    try {
      return this.store.view(state, run)
    } finally {
      this.shownProps = outer
    }
  }

  use(extension: PrimitiveExtension) {
    if (this.extensions.includes(extension)) return
    this.extensions.push(extension)
    this.registry.slots = { ...this.registry.slots, ...extension.slots }
    // The slots are merged before this. Reading `api` wakes a sleeping instance even if the
    // extension has no `extend`.
    const { api } = this
    extension.extend?.(api)
  }
}

export const startInstance = (instance: PrimitiveInstance): void => (instance as Instance).start()

export const stopInstance = (instance: PrimitiveInstance): void => (instance as Instance).stop()
