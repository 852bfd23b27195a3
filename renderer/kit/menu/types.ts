import type {
  ChangeDetails,
  Cleanup,
  Loose,
  PopupController,
  PopupOpener,
  PrimitiveStore,
} from '#renderer/kit/core/types.ts'
import type {
  AnchorOption,
  AnchorSource,
  HideRequest,
  ModalSetting,
  OpenRequest,
  PopupApi,
  PopupOptions,
  PopupState,
  PopupWiring,
  TriggerProps,
} from '#renderer/kit/popup/types.ts'
import type { PointerGraceArea } from './graceArea.ts'

// Items as data --------------------------------------------------------------------------------------------------------

interface Choosable {
  value: string
  label: string
  disabled?: boolean
}

export interface MenuItemRecord extends Choosable {
  type?: 'item'
  shortcut?: string
  closeOnSelect?: boolean
  destructive?: boolean
}

export interface MenuCheckboxRecord extends Choosable {
  type: 'checkbox'
  checked?: boolean
  defaultChecked?: boolean
  closeOnSelect?: boolean
}

export interface MenuRadioGroupRecord {
  type: 'radio-group'
  name: string
  value?: string
  defaultValue?: string
  label?: string
  items: readonly Choosable[]
}

/** A text is an item whose value and label it is. */
export type MenuItemData =
  | string
  | MenuItemRecord
  | MenuCheckboxRecord
  | MenuRadioGroupRecord
  | { type: 'separator' }
  | { type: 'group'; label?: string; items: readonly MenuItemData[] }
  | { type: 'submenu'; label: string; disabled?: boolean; items: readonly MenuItemData[] }

// Options and state ----------------------------------------------------------------------------------------------------

export interface MenuOptions extends PopupOptions {
  /** An item with a value was chosen, or its keys were pressed. While a promise is on its way, the item is busy. */
  onAction?(value: string, details: { event?: Event }): unknown
  /** What a screen reader hears when an action takes more than a second. */
  pendingAnnouncement?: string
  /** Of every checkbox in the menu and its submenus: `details.value` tells which. */
  onCheckedChange?(checked: boolean, details: ChangeDetails): void
  /** Of every group of radio items: `details.group` tells which. */
  onValueChange?(value: string, details: ChangeDetails): void
  items?: readonly MenuItemData[]
  /** False: the keys of `items` do nothing. */
  itemShortcuts?: boolean
  /** False: the arrow keys stop at either end. */
  loop?: boolean
  container?: Element | null
  controller?: object | null
  parent?: MenuApi
}

export interface MenuState extends PopupState {
  /** The key of an entry. */
  highlighted: string | null
  /** What the page doesn't control: of a checkbox by its value, of a group of radio items under "radio:" and its name. */
  values: Readonly<Record<string, boolean | string>>
  openChild: string | null
  apple: boolean
  /** Groups that have a label on the page. */
  groupLabels: readonly string[]
  shortcutItems: readonly MenuItemData[] | undefined
  /** Items whose action is on its way. */
  pending: readonly string[]
  error: { key: string; reason: unknown } | null
}

// Entries --------------------------------------------------------------------------------------------------------------

/** Where the focus begins: at an entry, on the popup itself, or where it was. */
export type MenuFocus = 'first' | 'last' | 'popup' | 'none'

/** What the arrow keys reach. */
export interface MenuEntry {
  readonly key: string
  readonly kind: 'item' | 'checkbox' | 'radio' | 'submenu'
  readonly el: HTMLElement
  label(): string
  disabled(): boolean
  activate(event: Event): void
  openSubmenu?(focus: MenuFocus, reason: string, event?: Event): void
}

export interface MenuItemProps {
  id?: string
  value?: string
  label?: string
  disabled?: boolean
  closeOnSelect?: boolean
  onSelect?(event: Event): unknown
}

export interface MenuCheckboxProps {
  value?: string
  disabled?: boolean
  checked?: boolean
  defaultChecked?: boolean
  closeOnSelect?: boolean
  onCheckedChange?(checked: boolean, details: ChangeDetails): void
}

export interface MenuRadioProps {
  value?: string
  group?: string
  disabled?: boolean
  closeOnSelect?: boolean
}

// The menu -------------------------------------------------------------------------------------------------------------

export interface MenuOpenRequest extends OpenRequest {
  focus?: MenuFocus
}

/** What items do to their menu. */
export interface MenuActions {
  checkboxValue(item: MenuCheckboxProps): boolean
  radioValue(group: string): string | null
  /** Both answer whether the value has changed. */
  setCheckbox(item: MenuCheckboxProps, event?: Event, reason?: string): boolean
  setRadio(group: string, value: string, event?: Event, reason?: string): boolean
  /** Closes the whole menu; with a value, the page's action runs first. */
  action(value: string | undefined, event?: Event): void
  runAction(value: string, event?: Event): unknown
  /** The item is busy until then. `done` runs unless the menu has been closed in the meantime. */
  wait(key: string, promise: PromiseLike<unknown>, done: () => void): void
  isPending(key: string): boolean
  clearError(key: string): void
}

export interface MenuApi extends Omit<PopupApi, 'internal'>, MenuActions {
  readonly id: string
  options(): MenuOptions
  show(request: MenuOpenRequest): void
  hide(request?: HideRequest): boolean
  focusTrigger(): void
  readonly parentMenu: MenuApi | null
  readonly root: MenuApi
  popupElement(): HTMLElement | null
  triggerElement(): HTMLElement | null
  itemProps(slot: string, key: string): Loose
  anchor(el?: HTMLElement, option?: AnchorOption): AnchorSource | null
  presentation(): MenuState['presentation']
  modalSetting(): ModalSetting
  isMounted(): boolean
  /** Whether the node lies in this menu or in a submenu of it. */
  treeContains(node: Node): boolean
  /** Takes the focus back to the entry that this submenu belongs to. */
  focusTriggerItem(): void
  readonly internal: MenuInternal
}

interface HighlightOptions {
  focus?: boolean
  scroll?: boolean
}

interface ContextRequest {
  event: Event
  by: PopupOpener
  key: string
  payload: unknown
}

/** For the parts of a menu, and for its submenus. */
export interface MenuInternal extends PopupWiring {
  readonly store: PrimitiveStore<MenuState>
  readonly popup: PopupController
  readonly children: ReadonlySet<MenuApi>
  readonly safeArea: PointerGraceArea
  adopt(child: MenuApi): Cleanup
  childOpenChanged(id: string, open: boolean): void
  register(entry: MenuEntry): Cleanup
  entries(): readonly MenuEntry[]
  entryOf(el: Element): MenuEntry | undefined
  /** In this menu or a submenu. */
  findEntry(el: Element): MenuEntry | undefined
  highlight(key: string | null, options?: HighlightOptions): void
  /** What the popup controller is to focus, for the request by which the menu was opened. */
  runPendingFocus(): HTMLElement | null
  /** Whether the trigger in use is a button, after which the menu is called. */
  isLabelled(): boolean

  onKeyDown(event: KeyboardEvent): void
  /** Closes a submenu and goes back to its entry. */
  backToParent(event: Event): void
  hoverItem(el: HTMLElement, event: PointerEvent): void
  trackPointer(event: PointerEvent): void
  leaveTrigger(event: PointerEvent, submenu: MenuApi): void
  leaveContent(event: PointerEvent): void
  cancelHoverOpen(): void
  pointerPress(el: HTMLElement, event: PointerEvent, key: string, payload: unknown): void
  /** Whether the click belongs to a press that has done its work, once. */
  consumePressClick(event: Event): boolean
  triggerPress(key: string, props: TriggerProps, event: MouseEvent): void
  triggerKeydown(el: HTMLElement, key: string, props: TriggerProps, event: KeyboardEvent): void
  contextOpen(anchor: AnchorSource, request: ContextRequest): void
}
