/**
 * What every component of the kit is made of. A component is declared once, without React: its state, what can be done
 * with it, and its slots, the parts that it renders. `createParts` then gives it to pages.
 *
 *     interface FoldOptions {
 *       open?: boolean
 *       defaultOpen?: boolean
 *       onOpenChange?(open: boolean, details: ChangeDetails): void
 *     }
 *
 *     const fold = definePrimitive({
 *       name: 'fold',
 *       options: { open: 'boolean', defaultOpen: 'boolean', onOpenChange: 'callback' },
 *       state: (options: FoldOptions) => ({ open: options.open ?? options.defaultOpen ?? false }),
 *       sync: (options) => (options.open === undefined ? {} : { open: options.open }),
 *       api(ctx) {
 *         const set = createControlledSetter(ctx)
 *         return { toggle: (event?: Event) => set('open', !ctx.store.get().open, { reason: 'press', event }) }
 *       },
 *       slots: (slot) => ({
 *         trigger: slot({
 *           attrs: (state, { id }) => ({ 'aria-expanded': String(state.open), 'aria-controls': `${id}-panel` }),
 *           press: ({ api }, event) => api.toggle(event),
 *         }),
 *         panel: slot({
 *           attrs: (state, { id }) => ({ id: `${id}-panel`, hidden: state.open ? null : '' }),
 *         }),
 *       }),
 *     })
 *
 *     export const Fold = createParts(fold, { trigger: 'button', panel: 'div' })
 *
 *     <Fold.Root defaultOpen>
 *       <Fold.Trigger>Details</Fold.Trigger>
 *       <Fold.Panel>…</Fold.Panel>
 *     </Fold.Root>
 *
 * `fold.test.tsx` beside this file holds the same component and uses it.
 *
 * Where things are:
 *
 *   page/       what a document offers: style sheets, announcements, chords, timing, containment
 *   focus/      how the person last acted, what can take focus, document order, enter and exit transitions
 *   state/      the store of a component and the way in which a value changes
 *   parts/      definitions, instances, and the attributes of their parts
 *   react/      the thin binding: usePrimitive, createParts, renderPart, portals
 *   ../overlay/ layers, modal lock, popup controller, shortcuts, typeahead, gestures
 */

// biome-ignore lint/suspicious/noExplicitAny: what a page passes through is known to the component, not to the kit
export type Loose = any

// Values that a page gives ---------------------------------------------------------------------------------------------

/** What kind of value an option or a prop takes. A function reads the value out of a text that comes from outside. */
export type Kind =
  'string' | 'boolean' | 'number' | 'list' | 'value' | 'callback' | 'action' | 'id' | ((text: string | null) => unknown)

/** A prop taken from the enclosing part: `from` is "group" or "group.id". */
export interface InheritedProp {
  kind: Exclude<Kind, (text: string | null) => unknown>
  from: string
  /** Outside such a part the component can't be used. */
  required?: boolean
}

/** `key`: the value that tells this part from the others of its slot. */
export type PropKind = Kind | 'key' | InheritedProp
export type PropKinds = Record<string, PropKind>

interface KindValues {
  string: string
  boolean: boolean
  number: number
  list: readonly Loose[]
  value: Loose
  callback: (...args: Loose[]) => Loose
  action: (...args: Loose[]) => Loose
  id: string
  key: Loose
}

type ValueOfKind<K> = K extends { kind: infer Inner }
  ? ValueOfKind<Inner>
  : K extends keyof KindValues
    ? KindValues[K]
    : K extends (text: string | null) => infer Value
      ? Value
      : Loose

export type PropsOfKinds<P extends PropKinds> = string extends keyof P
  ? Record<string, Loose>
  : { id?: string } & { [Name in keyof P]?: ValueOfKind<P[Name]> }

/** A missing value (null or undefined) removes the attribute. Leaving a name out leaves the page's attribute alone. */
export type Attributes = Record<string, string | null | undefined>

export type Cleanup = () => void

// Store ----------------------------------------------------------------------------------------------------------------

/**
 * `liveOnly`: only keys changed that the definition calls live, so nothing needs to render. `changedKeys` is empty when
 * everybody shall look again although no value changed.
 */
export type StoreListener = (liveOnly: boolean, internal: boolean, changedKeys: readonly string[]) => void

export type Fanout<S extends object = Loose> = (
  changedKeys: readonly string[],
  previous: S,
  notify: (listener: StoreListener) => void,
) => void

export interface PrimitiveStore<S extends object = Loose> {
  get(): S
  /** Writes what differs and tells everybody, before it returns. */
  set(patch: Partial<S>, internal?: boolean): void
  subscribe(listener: StoreListener): Cleanup
  /** Runs after the listeners of each change. There is one such hook, which `slotSelects` uses. */
  setFanout(hook: Fanout<S>): void
  /** Lays over the state what the function returns, whenever somebody reads. */
  follow(overlay: (state: S) => Partial<S> | undefined): void
  /** Runs the function while `get` returns this state. */
  view<Result>(state: S, run: () => Result): Result
}

// Changes --------------------------------------------------------------------------------------------------------------

export type InputModality = 'keyboard' | 'mouse' | 'touch' | 'pen' | 'virtual' | 'programmatic'

/** Who made a change. `virtual` is a screen reader's press, `agent` a program that acts for the person. */
export type ChangeSource = InputModality | 'agent'

export interface ChangeReason {
  /** A word such as "press", "escape-key", "imperative". */
  reason: string
  event?: Event | null
  source?: ChangeSource
}

export interface CommitDetails extends ChangeReason {
  source: ChangeSource
  // biome-ignore lint/suspicious/noExplicitAny: components add fields of their own
  [extra: string]: any
}

/** Passed with every change of a value and every dismissal. `cancel()` keeps the value as it was. */
export interface ChangeDetails extends CommitDetails {
  cancel(): void
  readonly canceled: boolean
}

/** Hears of every change and commit on the page. Filled by whoever drives the pages from outside; empty else. */
export interface PrimitiveObserver {
  add?(instance: PrimitiveInstance, parts: ReadonlyMap<string, PartRecord>, definition: PrimitiveDefinition): unknown
  change?(id: string, key: string, value: unknown, details: ChangeDetails, previous: unknown): void
  commit?(id: string, key: string, value: unknown, details: CommitDetails): void
}

// Slots and their parts ------------------------------------------------------------------------------------------------

export interface PartView<A extends object = Loose, P = Loose> {
  /** Of the instance: the ids of its elements begin with it. */
  readonly id: string
  readonly key: string
  readonly props: P
  readonly api: A
}

/** What a handler gets, taken at the moment of the event. */
export interface PartBinding<S extends object = Loose, A extends object = Loose, P = Loose> extends PartView<A, P> {
  readonly el: HTMLElement
  readonly store: PrimitiveStore<S>
}

/** One part that a page has rendered, or is about to. Parts of one slot and key share the record. */
export interface PartRecord<S extends object = Loose, A extends object = Loose, P = Loose> {
  readonly slot: string
  readonly key: string
  readonly id: string
  readonly api: A
  readonly store: PrimitiveStore<S>
  readonly props: P
  readonly el: HTMLElement | null
}

type BindElement<S extends object, A extends object, P> = (el: HTMLElement, part: PartRecord<S, A, P>) => Cleanup | void

type EventHandlers<S extends object, A extends object, P> = {
  [Type in keyof HTMLElementEventMap]?: (event: HTMLElementEventMap[Type], part: PartBinding<S, A, P>) => void
}

/** Which state a part depends on, so that the other parts rest when it changes. Built by `slotSelects`. */
export interface SlotSelection {
  /** Changes when the part depends on other entries than before. Empty when it depends on none. */
  selection(part: PartRecord, props: Loose): string
  subscribe(part: PartRecord, listener: StoreListener, props: Loose): Cleanup
}

/** Attributes that change often: written to the element, never rendered. Built by `liveAttrs`. */
export interface LiveAttributes<S extends object = Loose, A extends object = Loose> {
  read(state: S, view: PartView<A>): Attributes
  attach(part: PartRecord, el: HTMLElement): Cleanup
}

/** Rendered attributes that are also kept current between renders. Built by `directAttrs`. */
export interface DirectAttributes {
  readonly names: readonly string[]
  attach(part: PartRecord, el: HTMLElement): Cleanup
}

export interface SlotDefinition<S extends object = Loose, A extends object = Loose, P extends PropKinds = Loose> {
  props?: P
  /** Neither `attrs` nor the page can replace a declared role. */
  role?: string | ((state: S, view: PartView<A, PropsOfKinds<P>>) => string | null | undefined)
  /** The state of this part for rendering. A part renders again only for what it read of it. */
  state?(state: S, view: PartView<A, PropsOfKinds<P>>): object
  attrs?(state: S, view: PartView<A, PropsOfKinds<P>>): Attributes
  /** Whether the part renders at all. */
  present?(state: S, view: PartView<A, PropsOfKinds<P>>): boolean
  /** Handlers hear no event whose default is prevented and no key that an input method composes with. */
  on?: EventHandlers<S, A, PropsOfKinds<P>>
  /** The click, when `on` has none. */
  press?(part: PartBinding<S, A, PropsOfKinds<P>>, event: MouseEvent): void
  /** Runs when the element attaches; waits while the instance sleeps. */
  bind?: BindElement<S, A, PropsOfKinds<P>>
  /** Runs when the element attaches, also while the instance sleeps. */
  asleep?: BindElement<S, A, PropsOfKinds<P>>
  /** The same, for registering the element somewhere on the page. */
  connect?: BindElement<S, A, PropsOfKinds<P>>
  live?: LiveAttributes<S, A>
  direct?: DirectAttributes
  selects?: SlotSelection

  // Said for those who drive the pages from outside; the pages themselves never read it.
  roles?: readonly string[]
  focus?: 'tab-stop' | 'native' | 'roving' | 'active-descendant' | ((state: S) => string)
  keys?: readonly string[] | { none: string }
}

/** Returns its argument; it gives a slot the types of its component. */
export type SlotBuilder<S extends object, A extends object> = <const P extends PropKinds = Record<never, never>>(
  slot: SlotDefinition<S, A, P>,
) => SlotDefinition<S, A, P>

export type SlotTable = Record<string, SlotDefinition>

// Definitions and instances --------------------------------------------------------------------------------------------

export interface PrimitiveDefinition<
  O extends object = Loose,
  S extends object = Loose,
  A extends object = Loose,
  T extends SlotTable = SlotTable,
> {
  /** Lower case, with hyphens: "scroll-area". The root's `data-slot`; the other parts add their slot to it. */
  name: string
  /** Tells apart two definitions of one name. */
  label?: string
  options: Record<string, Kind>
  state(options: O): S
  /** What follows the options on every update: the keys that the page controls. */
  sync?(options: O): Partial<S>
  /** Keys that change often and never make a part render. */
  live?: readonly (keyof S & string)[]
  /** Whether an instance starts asleep: no api and no bindings until somebody needs it. */
  asleep?(options: O): boolean
  api(ctx: PrimitiveContext<O, S>): A
  slots(slot: SlotBuilder<S, A>): T

  controlled?: readonly (keyof S & string)[]
  commits?: readonly (keyof S & string)[]
  agent?: { actions: readonly string[]; closed?: boolean; reveals?: boolean; shown?(state: S): boolean }
}

/** What the `api` of a definition works with. */
export interface PrimitiveContext<O extends object = Loose, S extends object = Loose> {
  readonly id: string
  readonly label: string
  readonly store: PrimitiveStore<S>
  options(): O
  /** Runs on every update of the options. What it returns becomes the source of the changes that follow. */
  onOptions(listener: (options: O, patch: Partial<S> | undefined) => ChangeSource | void): void
  onDestroy(run: () => void): void
  parts(): Iterable<PartRecord<S>>
  /** The connected element of a part; without a key the first one of the slot. */
  element(slot: string, key?: string): HTMLElement | null
  props(slot: string, key?: string): Loose
}

/** A definition, ready to be used: called with options it makes an instance. */
export interface Primitive<
  O extends object = Loose,
  S extends object = Loose,
  A extends object = Loose,
  T extends SlotTable = SlotTable,
> {
  (options?: O & { id?: string }): PrimitiveInstance<O, S, A>
  readonly name: string
  readonly options: Readonly<Record<string, Kind>>
  readonly slots: T
}

export interface PrimitiveInstance<O extends object = Loose, S extends object = Loose, A extends object = Loose> {
  readonly name: string
  readonly id: string
  get(): S
  subscribe(listener: StoreListener): Cleanup
  /** Reading it wakes the instance. */
  readonly api: A
  /** A `transient` part is forgotten unless somebody leases it before the next microtask. */
  part(slot: string, props?: object, transient?: boolean): PartRecord<S, A>
  use(extension: PrimitiveExtension): void
  /** The state that these options would give, or nothing when they change nothing. */
  preview(options: O): S | undefined
  /** Runs the function while everybody sees this state, and these props of enclosing parts. */
  view<Result>(state: S, run: () => Result, partProps?: Record<string, object>): Result
  setOptions(options: O): void
  startState(options: O): S
  follow(read: () => O): (state?: S, options?: O) => Partial<S> | undefined
  destroy(): void
}

/** Slots that another component adds to an instance, and what it adds to its api. */
export interface PrimitiveExtension {
  slots: SlotTable
  extend?(api: Loose): void
}

// Popups ---------------------------------------------------------------------------------------------------------------

/** What `modal` means: true is all three, "pointer" the first, "trap-focus" the second. */
export interface ModalMode {
  readonly consumeOutsidePress: boolean
  readonly trapFocus: boolean
  readonly inertAndLock: boolean
}

export type PopupKind =
  'menu' | 'select' | 'combobox' | 'popover' | 'dialog' | 'tooltip' | 'hoverCard' | 'navigationMenu'

/** What Tab does inside: closes; is left to the browser; goes round; goes on behind the trigger. */
export type TabMode = 'close' | 'native' | 'trap' | 'flow'

export interface PopupBehavior {
  tab: TabMode | ((modal: ModalMode) => TabMode)
  /** Whether it closes when the window loses the focus; `iframe`: only when a frame outside takes it. */
  blur: 'always' | 'iframe' | 'never'
  outsidePress: 'pointerdown' | 'click'
  /** A press outside closes this popup only, none beneath it. */
  shield: boolean
  keepTrigger: boolean
  focusOnMount: boolean
  dismissOnFocusLoss: boolean
  closeWatcher: boolean
  /** Whether shortcuts beneath it rest. */
  blocking: boolean | ((modal: ModalMode) => boolean)
  movesFocus: boolean
}

/** One open popup in the stack of the page. The stack closes nothing itself: it calls these hooks. */
export interface PopupLayer {
  readonly parent?: PopupLayer
  active(): boolean
  /** Closed, but still leaving the screen. */
  exiting(): boolean
  /** A press outside goes no further. */
  modal: boolean
  blocking: boolean
  readonly outsidePress: 'pointerdown' | 'click'
  readonly shield: boolean
  readonly component: string
  readonly id: string
  readonly el: HTMLElement
  contains(node: Node, event?: Event): boolean
  overBackdrop(x: number, y: number): boolean
  returnTarget(test?: (el: HTMLElement) => boolean): HTMLElement | null
  onOutsidePress(event: Event): void
  onEscape?(event: KeyboardEvent): void
  onBlur?(event: Event): void
  /** Set when it is pushed: higher is nearer. */
  order: number
  /** While it makes the page inert: leaves one more element usable. */
  keep?: (el: HTMLElement) => Cleanup
}

export type PopupOpener = 'initial' | 'imperative' | 'pointer' | 'touch' | 'keyboard' | 'hover'

/** Where the focus goes on closing: back; nowhere; back once the press is over; back unless it has moved. */
export type ReturnFocus = boolean | 'later' | 'unless-moved'

export type FinalFocus = 'none' | 'trigger' | (string & {}) | HTMLElement | (() => HTMLElement | string | null | void)

/** How a popup was closed, for whoever opened it. */
export interface CloseResult {
  reason: string
  source: ChangeSource
  returnValue?: string
}

export interface CloseRequest {
  event?: Event | null
  focus?: ReturnFocus
  returnValue?: string
}

/** Ends the placement when called. */
export interface Placement {
  (): void
  place(): void
  /** Reads the options again, and starts anew where they ask for it. */
  follow(): void
}

export type PopupAnchor = Element | DOMRectReadOnly | { getBoundingClientRect(): DOMRectReadOnly }

export interface PopupControllerOptions extends Partial<PopupBehavior> {
  preset: PopupKind
  store: PrimitiveStore<{ open: boolean; mounted: boolean }>
  owner: { component: string; id: string }
  trigger(): HTMLElement | null
  returnTrigger?(): HTMLElement | null
  /** Asks the owner to close, who may refuse. The controller never writes `open`. */
  close(reason: string, request: CloseRequest): void
  modal(): ModalMode
  parent?(): PopupLayer | undefined
  /** Elements that belong to the popup although they lie outside it. */
  persistent?(): Iterable<HTMLElement>
  contains?(node: Node, event?: Event): boolean
  finalFocus?(): FinalFocus | null | undefined
  position?(anchor: () => PopupAnchor | null, el: HTMLElement, options: object | (() => object)): Placement | undefined
  onEscape?(event: KeyboardEvent): void
  onShow?(layer: PopupLayer): Cleanup | void
  onOpenChange?(open: boolean, result?: CloseResult): void
  onOpenChangeComplete?(open: boolean, result?: CloseResult): void
}

export interface PopupBindConfig {
  anchor?(): PopupAnchor | null
  /** Without it the popup is not placed. */
  position?: object | (() => object)
  rendered?(follow: () => void): Cleanup | void
  initialFocus?(): HTMLElement | null | undefined
  backdrop?(): HTMLElement | null
  /** The element that is shown in place of the content. */
  host?(): HTMLElement
  /** Stays where it is, outside the top layer. */
  inline?: boolean
  onShow?(layer: PopupLayer): Cleanup | void
  onClose?(): void
}

export interface PopupController {
  bind(el: HTMLElement, config?: PopupBindConfig): Cleanup
  /** To be called before `open` is set: who opens decides where the focus goes. */
  opening(opener: PopupOpener, event?: Event | null): void
  opener(): PopupOpener
  /** Called with false when a close begins; answers how it came to it. */
  observe(callback: (open: boolean) => CloseResult | undefined): void
  requestClose(reason: string, event?: Event | null): void
  /** For the next close. */
  returnFocus(mode: ReturnFocus): void
  initialFocus(target: () => HTMLElement | null | undefined): void
  keydown(event: KeyboardEvent): void
  triggerKeydown(event: KeyboardEvent): void
  place(): void
  checkPlacement(): void
  updateModal(): void
  layer(): PopupLayer | null
  element(): HTMLElement | null
  mountedAs(open: boolean): boolean
  /** A backdrop that is rendered after the popup. */
  backdrop(el: HTMLElement): Cleanup
}
