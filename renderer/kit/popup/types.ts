/**
 * What a popup component is wired from. A component picks a preset and gets the whole behaviour of its kind:
 *
 *     api: (ctx) => wirePopup(ctx, { preset: POPOVER_POPUP_PRESET }),
 *     slots: (slot) => ({ trigger: popupTriggerSlot(slot), content: popupContentSlot(slot), … }),
 *
 * What it does differently goes into `rules`. `popover/definition.ts` is the plainest example.
 */
import type {
  Attributes,
  ChangeDetails,
  Cleanup,
  CloseRequest,
  CloseResult,
  FinalFocus,
  ModalMode,
  PopupController,
  PopupControllerOptions,
  PopupKind,
  PopupLayer,
  PopupOpener,
  PrimitiveContext,
  PrimitiveStore,
  ReturnFocus,
} from '#renderer/kit/core/types.ts'
import type { SheetConfig } from '#renderer/kit/sheet/presentSheet.ts'
import type { PlacementOptions } from './placementLayout.ts'

// Options and state ----------------------------------------------------------------------------------------------------

/** "pointer": a press outside goes no further. "trap-focus": Tab stays inside. True is both, and the page rests. */
export type ModalSetting = boolean | 'pointer' | 'trap-focus'

export interface DismissAttempt {
  reason: string
  event?: Event | null
}

/** A component declares those that it honours. */
export interface PopupOptions {
  open?: boolean
  defaultOpen?: boolean
  onOpenChange?(open: boolean, details: ChangeDetails): void
  /** When it has arrived, or left. */
  onOpenChangeComplete?(open: boolean): void
  onPayloadChange?(payload: unknown, details: ChangeDetails): void
  modal?: ModalSetting
  /** False: the person can't close it by leaving it; `onDismissAttempt` hears of each try. */
  dismissible?: boolean
  onDismissAttempt?(attempt: DismissAttempt): void
  openOnHover?: boolean
  /** How long the pointer rests on the trigger before the popup opens, in ms. */
  delay?: number
  closeDelay?: number
  disabled?: boolean
  /** Without it: its usual form. */
  presentation?: PresentationOption
}

export interface PopupState {
  open: boolean
  /** On the page: open, or still leaving. */
  mounted: boolean
  /** The key of the trigger that it belongs to now. */
  trigger: string | null
  /** What that trigger has given it to show. */
  payload: unknown
  /** Null until it is known whether there is a title. */
  titled: boolean | null
  described: boolean
  modal: ModalSetting
  presentation: Presentation
}

/** Its usual form beside a trigger or as a dialog; or a sheet from below. */
export type Presentation = 'popover' | 'dialog' | 'sheet'

/** "auto": a sheet on a small touch screen. */
export type PresentationOption = 'sheet' | 'auto'

export interface TriggerProps {
  id?: string
  disabled?: boolean
  focusableWhenDisabled?: boolean
  payload?: unknown
  shortcut?: string
}

/** "auto": the first element inside that takes it. "content": the popup itself. */
export type InitialFocus = 'none' | 'content' | 'auto' | (string & {}) | HTMLElement | (() => HTMLElement | null | void)

export interface ContentProps extends Omit<PlacementOptions, 'arrow'> {
  id?: string
  /** An element, a ref, a rectangle or a selector. Without it: the trigger. */
  anchor?: AnchorOption
  initialFocus?: InitialFocus
  finalFocus?: FinalFocus | null
  /** Stays on the page while it is closed. */
  keepMounted?: boolean
  container?: Element | null
  /** Where it rests as a sheet. Without them: at its own height. */
  snapPoints?: readonly (number | string)[]
}

/** What has a place: an element, whatever can tell its rectangle, or the rectangle itself. */
export type AnchorSource =
  Element | { getBoundingClientRect(): DOMRectReadOnly } | { x: number; y: number; width?: number; height?: number }

export type AnchorOption = AnchorSource | { readonly current: Element | null } | string

// Opening and closing --------------------------------------------------------------------------------------------------

export interface OpenRequest {
  event?: Event | null
  /** Aborted, it closes the popup. */
  signal?: AbortSignal
  reason?: string
  by?: PopupOpener
  trigger?: string
  payload?: unknown
  anchor?: AnchorSource | null
  /** For components that choose where the focus begins. */
  focus?: string
}

export interface HideRequest extends CloseRequest {
  reason?: string
}

export interface Reason {
  reason?: string
  event?: Event | null
}

/** For those who use a popup. All answer whether it has changed. */
export interface PopupApi<Wiring = PopupWiring> {
  isOpen(): boolean
  setOpen(open: boolean, details?: Reason): boolean
  /** The promise tells how the popup was closed. */
  open(request?: OpenRequest): Promise<CloseResult>
  close(request?: HideRequest): boolean
  toggle(details?: Reason): boolean
  getPayload(): unknown
  /** Takes the focus to the trigger. */
  focus(): void
  internal: Wiring
}

/** For the parts of a component. */
export interface PopupControl {
  show(request: OpenRequest, reason?: string): Promise<CloseResult>
  /** `reason`: told in place of the request's own. */
  attempt(request: OpenRequest, reason?: string): { opened: boolean; result: Promise<CloseResult> }
  hide(request?: HideRequest): boolean
  /** Hands the open popup to another trigger. */
  takeOver(request: Pick<OpenRequest, 'trigger' | 'payload' | 'anchor' | 'reason' | 'event'>): void
  result(signal?: AbortSignal): Promise<CloseResult>
  anchor(): AnchorSource | null | undefined
}

// Wiring ---------------------------------------------------------------------------------------------------------------

/** Makes the change, and answers whether it happened. */
export type Commit = (by?: PopupOpener) => boolean

/** Where a component differs from its preset. */
export interface PopupRules {
  trigger?(): HTMLElement | null
  contains?(node: Node, event?: Event): boolean
  /** Takes every request to close that the controller makes. */
  dismiss?(reason: string, request: CloseRequest): void
  modal?(): ModalMode
  parent?(): PopupLayer | undefined
  persistent?(): Iterable<HTMLElement>
  onEscape?(event: KeyboardEvent): void
  onShow?(layer: PopupLayer): Cleanup | void
  onOpenChange?(open: boolean, result?: CloseResult): void
  onOpenChangeComplete?(open: boolean, result?: CloseResult): void
  open?(request: OpenRequest, commit: Commit): boolean
  /** Asked to open while it is open. */
  reopen?(request: OpenRequest): void
  close?(request: HideRequest, commit: () => boolean): boolean
  /** "attempt" is refused and told, any other word refused in silence. */
  refusal?(reason: string): 'attempt' | 'silent' | undefined
  refused?(reason: string): void
  returnFocus?: ReturnFocus
  /** Added to what `onOpenChange` hears. */
  details?(): object
  preferredFocus?(): HTMLElement | null | undefined
  /** In place of the option. */
  presentation?(): PresentationOption | undefined
  bind?(): SheetConfig
}

export interface PopupPreset {
  behavior: PopupKind
  role?: string
  side?: PlacementOptions['side']
  delay?: number
  closeDelay?: number
  focusDelay?: number
  /** Its presence makes `modal` follow the options. */
  modal?: ModalSetting
  payload?(store: PrimitiveStore<PopupState>, setPayload: SetPayload): PayloadHook
  dismissal?(options: () => PopupOptions, rules: PopupRules): DismissalHook
  placement?: PlacementStrategy
  presentation?(wiring: PopupWiring): PresentationHook
  press?(wiring: PopupWiring): PressHook
  hover?(wiring: PopupWiring, group: GroupHook | undefined): HoverHook
  focus?(wiring: PopupWiring): FocusHook
  group?(wiring: PopupWiring): GroupHook
  triggerName?(wiring: PopupWiring): NamingHook
  resetStyles?: ResetStyles
}

export interface PopupWiring extends PrimitiveContext<PopupOptions, PopupState> {
  readonly preset: PopupPreset
  readonly role: string | undefined
  readonly rules: PopupRules
  readonly popup: PopupController
  readonly control: PopupControl
  readonly triggerSlot: string
  triggerElement(): HTMLElement | null
  triggerDisabled(key: string): boolean
  contentProps(key?: string): ContentProps
  readonly dismissal?: DismissalHook
  readonly presentation?: PresentationHook
  readonly press?: PressHook
  readonly group?: GroupHook
  readonly hover?: HoverHook
  readonly focus?: FocusHook
  readonly triggerName?: NamingHook
}

// What a preset is made of ---------------------------------------------------------------------------------------------

export interface ReasonGiven extends Reason {
  reason: string
}

export type SetPayload = (payload: unknown, details: ReasonGiven) => void

export interface PayloadHook {
  /** Returns what takes it back. */
  opening(trigger: string | undefined, payload: unknown, details: ReasonGiven): () => void
  handOver(trigger: string | undefined, payload: unknown, details: ReasonGiven): void
  /** Answers whether the payload has changed. */
  reopening(request: OpenRequest, details: ReasonGiven): boolean
}

export interface DismissalHook {
  allows(reason: string, event?: Event | null): boolean
}

export interface PlacementStrategy {
  position: NonNullable<PopupControllerOptions['position']>
  prepare(): void
  anchor(
    el: HTMLElement,
    option: AnchorOption | null | undefined,
    fallback: () => HTMLElement | null,
  ): AnchorSource | null
  options(props: ContentProps, defaults: PlacementOptions, arrow: HTMLElement | null): PlacementOptions
}

export interface PresentationHook {
  resolve(): Presentation
  /** At every opening. */
  open(): void
  bind(el: HTMLElement, config?: SheetConfig): Cleanup
}

export interface PressHook {
  press(key: string, props: TriggerProps, event: Event): void
  /** Answers whether the key was its own. */
  keydown(event: KeyboardEvent, el: HTMLElement, key: string, props: TriggerProps): boolean
  contains(node: Node, event?: Event): boolean
  initialFocus(
    popup: HTMLElement,
    option?: InitialFocus,
    preferred?: () => HTMLElement | null | undefined,
  ): HTMLElement | null
  contentAttrs(state: PopupState, id: string, role: string | undefined): Attributes
  triggerAttrs(state: PopupState, id: string, key: string, props: TriggerProps, role: string | undefined): Attributes
}

export interface HoverHook {
  enter(event: PointerEvent, trigger?: string, payload?: unknown): void
  leave(event: PointerEvent): void
  leaveContent(event: PointerEvent): void
  clear(): void
}

export interface FocusHook {
  enter(trigger: string, payload: unknown, event: FocusEvent): void
  leave(event: FocusEvent): void
  keydown(event: KeyboardEvent): boolean
  clear(): void
}

export interface GroupHook {
  delay(ms: number): number
  opening(event?: Event | null): void
  change(open: boolean): void
  /** Whether it took the place of another, or came right after one. */
  instant(): boolean
  join(): void
}

export interface NamingHook {
  contentAttrs(state: PopupState, id: string): Attributes
}

export interface ResetStyles {
  prepare(label: string, slot: string): void
  bind(el: HTMLElement): void
}
