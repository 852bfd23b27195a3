/**
 * A menu and its submenus, which are menus too: each knows its parent, and at most one submenu of each is open. Keys,
 * pointer and items have files of their own beside this one.
 */
import { createDomOrderedRegistry } from '#renderer/kit/core/focus/documentOrder.ts'
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import { activeElementDeep, containsComposed } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { connectedParts } from '#renderer/kit/core/parts/attach.ts'
import { announceWhilePending } from '#renderer/kit/core/parts/pending.ts'
import { changeSourceOf, runWithSource } from '#renderer/kit/core/state/source.ts'
import type { Loose, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { openerOfEvent, parseModalMode } from '#renderer/kit/overlay/behaviors.ts'
import { resolveAnchorOption } from '#renderer/kit/popup/anchoredPlacement.ts'
import { MENU_POPUP_PRESET } from '#renderer/kit/popup/presets.ts'
import type { HideRequest, PopupPreset, PopupRules, PopupWiring } from '#renderer/kit/popup/types.ts'
import { wirePopup } from '#renderer/kit/popup/wirePopup.ts'
import { createMenuActions } from './menuActions.ts'
import { createMenuHover } from './menuHover.ts'
import { createMenuKeys } from './menuKeys.ts'
import { createMenuPress, isSecondaryPress } from './menuPress.ts'
import type { MenuApi, MenuEntry, MenuFocus, MenuInternal, MenuOptions, MenuState } from './types.ts'

/** A press outside closes the menu and does nothing else; the page behind it goes on. */
const preset: PopupPreset = { ...MENU_POPUP_PRESET, modal: 'pointer' }

/** What is pressed outside a submenu may be an item of its parent: the press is that item's. */
const subordinate = parseModalMode(false)

/**
 * The order of the parts matters: the popup is wired first, then `api` is built on it, and then
 * hover, keys and press are made from `api`. The rules handed to the popup name `api`, `hover` and
 * `keys` in closures, so those that use them must not run before the end of this function.
 */
export function createMenuBehavior(ctx: PrimitiveContext<MenuOptions, MenuState>): MenuApi {
  const { id, store, options } = ctx
  const parent = options().parent ?? null
  const children = new Set<MenuApi>()
  const openChild = () => [...children].find((child) => child.isOpen())
  // Counts the closes, so an action that finishes late can tell whether the menu it began in has
  // closed since.
  let generation = 0

  // Entries ------------------------------------------------------------------------------------------------------------

  const entries = createDomOrderedRegistry<MenuEntry>()
  // The same entries by element, for events, which know the element and not the key.
  const byElement = new Map<Element, MenuEntry>()
  let lit: HTMLElement | null = null

  /** Written here and not rendered: it moves with every key and every step of the pointer. */
  function light() {
    const { highlighted } = store.get()
    // The lit key may have no entry yet. Nothing is marked then, and `register` calls this again
    // once the element is there.
    const el = (highlighted !== null && entries.get(highlighted)?.el) || null
    if (el === lit) return
    lit?.removeAttribute('data-highlighted')
    el?.setAttribute('data-highlighted', '')
    lit = el
  }
  store.subscribe((_, __, changed) => {
    if (changed.includes('highlighted')) light()
  })

  const register: MenuInternal['register'] = (entry) => {
    const remove = entries.add(entry)
    byElement.set(entry.el, entry)
    light()
    return () => {
      remove()
      byElement.delete(entry.el)
      // Its focus went with it, unless it comes back at once.
      if (store.get().highlighted === entry.key) afterTask(() => forget(entry.key))
    }
  }

  function forget(key: string) {
    // Runs a task after the removal, so everything is checked anew: an item mounted again under
    // the same key keeps its highlight. Otherwise the focus goes to the popup and the keys go on
    // working.
    const { open, highlighted } = store.get()
    if (open && highlighted === key && !entries.get(key)) highlight(null)
  }

  const highlight: MenuInternal['highlight'] = (key, { focus = true, scroll = false } = {}) => {
    const child = openChild()
    // Moving to any item but the submenu's own trigger closes the submenu, and if that is refused
    // nothing moves. The comparison needs a submenu's trigger to be registered under its element's
    // id; `focusTriggerItem` relies on the same. A null key leaves the submenu open.
    const leavesChild = child && key !== null && key !== child.triggerElement()?.id
    if (leavesChild && !child.hide({ reason: 'submenu-switch', focus: false })) return
    store.set({ highlighted: key })
    if (!focus) return
    const el = key === null ? popup.element() : entries.get(key)?.el
    if (!el?.isConnected) return
    // Keys that move the focus may open the tooltip of what they come to; a pointer passing by doesn't.
    if (scroll) {
      el.focus({ preventScroll: true })
      el.scrollIntoView({ block: 'nearest' })
    } else focusQuietly(el)
  }

  // Where the focus begins -----------------------------------------------------------------------------------------------

  /** Null: nobody has said. */
  let wanted: MenuFocus | null = null

  // Carries out the wish once. It returns the element the caller should focus, or null when it has
  // lit an entry itself or no focus is wanted.
  function runPendingFocus(): HTMLElement | null {
    const focus = wanted
    // Taken away at once, so that a later opening can't inherit it.
    wanted = null
    // A menu that can be searched begins in its field.
    const field = focus !== 'none' && popup.element()?.querySelector<HTMLElement>('[data-autofocus]')
    if (field) return field
    // Opened by the page itself, without a word about the focus: the keys must work.
    if (focus === 'popup' || focus === null) return popup.element()
    // With three entries "first" takes index 0, and "last" takes -1, the third.
    const entry = focus === 'none' ? undefined : entries.list().at(focus === 'first' ? 0 : -1)
    if (entry) highlight(entry.key, { scroll: true })
    return null
  }

  // Triggers -------------------------------------------------------------------------------------------------------------

  function currentTrigger(): { el: HTMLElement; isArea: boolean } | null {
    // A button wins over an area with the same key. `isArea` then decides about presses,
    // presentation and labelling.
    const key = store.get().trigger ?? undefined
    const button = ctx.element('trigger', key)
    const el = button ?? ctx.element('context-trigger', key)
    return el && { el, isArea: !button }
  }
  const triggerElement = () => currentTrigger()?.el ?? null

  // Submenus are asked one by one, since they may stand elsewhere in the page and not inside this
  // popup's element.
  const treeContains = (node: Node): boolean =>
    containsComposed(popup.element() ?? ctx.element('content'), node) ||
    [...children].some((child) => child.treeContains(node))

  const contains: PopupRules['contains'] = (node, event) => {
    if ([...children].some((child) => child.treeContains(node))) return true
    // For an outermost menu its other enabled buttons count as inside, so pressing one moves the
    // menu there instead of closing it.
    const others = event && !parent ? connectedParts(ctx as Loose, 'trigger') : []
    if (others.some(({ el, props }) => !props.disabled && el.contains(node))) return true
    const trigger = currentTrigger()
    // The area of a context menu counts as inside for the second mouse button only. That press
    // moves the menu, while one with the first button closes it.
    return !!trigger?.el.contains(node) && (!trigger.isArea || isSecondaryPress(event))
  }

  // Opening and closing --------------------------------------------------------------------------------------------------

  function close(request: HideRequest, commit: () => boolean): boolean {
    const { reason = 'imperative', event } = request
    // The open submenu goes first. If it refuses, this menu stays open too, so a submenu is never
    // left without its parent.
    const child = openChild()
    const closeChild = () => child?.hide({ reason: 'parent-close', event, focus: false })
    if (child && !runWithSource(changeSourceOf(reason, event), closeChild)) return false
    const el = popup.element()
    // Looked up before the commit, after which the focus may already be elsewhere.
    const hadFocus = reason === 'parent-close' && containsComposed(el, el && activeElementDeep(el.ownerDocument))
    const closed = commit()
    if (closed && hadFocus) api.focusTriggerItem()
    return closed
  }

  /** Tab goes on from the trigger, as if the menu hadn't been there. */
  function leaveByTab(event: Event | null | undefined) {
    const { root } = api
    // The trigger gets the focus first, so that the browser's own Tab step starts from it. Only if
    // the trigger couldn't take the focus is `hide` asked to see to it.
    root.focusTrigger()
    const trigger = root.triggerElement()
    const moved = !!trigger?.contains(activeElementDeep(trigger.ownerDocument))
    root.hide({ reason: 'focus-out', event, focus: !moved })
  }

  const rules = ({ control }: PopupWiring): PopupRules => ({
    trigger: triggerElement,
    contains,
    parent: () => parent?.internal.popup.layer() ?? undefined,
    modal: () => (parent ? subordinate : parseModalMode(store.get().modal)),
    presentation() {
      // A submenu follows its parent only into a sheet; otherwise it names no presentation of its
      // own.
      if (parent) return parent.presentation() === 'sheet' ? 'sheet' : undefined
      // The menu of an area belongs where the area was pressed.
      return currentTrigger()?.isArea ? undefined : options().presentation
    },
    open({ event, by, focus }, commit) {
      // Siblings close before this one opens, and one that refuses stops the opening. This keeps
      // at most one submenu open.
      for (const sibling of parent?.internal.children ?? []) {
        const isOther = sibling !== api && sibling.isOpen()
        if (isOther && !sibling.hide({ reason: 'submenu-switch', event, focus: false })) return false
      }
      // Set before the commit, because the focus may be moved during it. If the opening is
      // refused, the wish is dropped again.
      wanted = (focus as MenuFocus | undefined) ?? 'first'
      const opened = commit(by ?? openerOfEvent(event))
      if (!opened) wanted = null
      return opened
    },
    reopen({ focus = 'first' }) {
      // The menu is already open here, so the wish is carried out at once.
      wanted = focus as MenuFocus
      const el = runPendingFocus()
      if (el) focusQuietly(el)
    },
    close,
    dismiss(reason, { event, returnValue, focus }) {
      if (reason === 'focus-out') leaveByTab(event)
      else control.hide({ reason, event, returnValue, focus })
    },
    onEscape: parent ? (event) => keys.backToParent(event) : undefined,
    onOpenChange(open) {
      parent?.internal.childOpenChanged(id, open)
      if (open) return
      // Raised before the rest is cleared, so actions still running from this opening no longer
      // count.
      generation++
      wanted = null
      hover.cancelHoverOpen()
      hover.safeArea.stop()
      for (const child of children) child.hide({ reason: 'parent-close', focus: false })
      // The subscription above then takes the mark off the element.
      store.set({ highlighted: null })
    },
  })

  // A menu that comes with the page already open is to be used with keys too.
  const behavior = { blur: parent ? 'never' : 'always', focusOnMount: true } as const
  const popupApi = wirePopup(ctx, { preset, rules, behavior })
  const { control, popup } = popupApi.internal

  // The menu -------------------------------------------------------------------------------------------------------------

  const actions = createMenuActions(ctx, { root: () => api.root, generation: () => generation })

  const own = {
    children,
    adopt(child: MenuApi) {
      children.add(child)
      return () => void children.delete(child)
    },
    childOpenChanged(child: string, open: boolean) {
      if (open) store.set({ openChild: child })
      else if (store.get().openChild === child) store.set({ openChild: null })
    },
    register,
    entries: () => entries.list(),
    entryOf: (el: Element) => byElement.get(el),
    // Looks here first and then down through the submenus, so the outermost menu can find any
    // entry of the tree.
    findEntry(el: Element): MenuEntry | undefined {
      const found = byElement.get(el)
      if (found) return found
      for (const child of children) {
        const inside = child.internal.findEntry(el)
        if (inside) return inside
      }
      return undefined
    },
    highlight,
    runPendingFocus,
    // True for submenus and for menus opened by a button. An area gives no label, and neither does
    // a missing trigger, for which the comparison is with undefined.
    isLabelled: () => !!parent || currentTrigger()?.isArea === false,
  }

  // The members written out below come after the spreads and replace those of the same name.
  const api: MenuApi = {
    ...popupApi,
    ...actions,
    id,
    options,
    show: (request) => void control.show(request),
    hide: control.hide,
    focus: () => api.focusTrigger(),
    focusTrigger: () => triggerElement()?.focus({ preventScroll: true }),
    parentMenu: parent,
    get root() {
      // Climbs from parent to parent, so every submenu reaches the same outermost menu.
      return parent ? parent.root : api
    },
    popupElement: popup.element,
    triggerElement,
    itemProps: ctx.props,
    // An anchor set on the popup's control comes first, then the given option, and without an
    // element for that the trigger.
    anchor: (el, option) =>
      control.anchor() ?? (el ? resolveAnchorOption(el, option, triggerElement) : triggerElement()),
    presentation: () => store.get().presentation,
    modalSetting: () => store.get().modal,
    isMounted: () => store.get().mounted,
    treeContains,
    focusTriggerItem() {
      const key = triggerElement()?.id
      if (key) parent?.internal.highlight(key)
    },
    internal: Object.assign(popupApi.internal, own) as Loose,
  }
  const hover = createMenuHover(api)
  const keys = createMenuKeys(api)
  // Added to the existing object and not put in its place, so whoever already holds `internal`
  // sees these members too.
  Object.assign(api.internal, hover, keys, createMenuPress(api))

  // The parent forgets this menu when it is destroyed, or it would go on asking a menu that is
  // gone.
  if (parent) ctx.onDestroy(parent.internal.adopt(api))
  // A submenu announces its own pending actions, but with the options of the outermost menu.
  announceWhilePending({ ...ctx, options: () => api.root.options() }, () => store.get().pending.length > 0)
  return api
}
