/*
 * Defines the menu primitive: its options, its state, how options flow into that state, and the
 * slots that its parts are drawn from. createMenuBehavior supplies the api, and the slots keep
 * little logic: they select state, turn it into attributes, and hand keys, pointer moves and
 * presses to api.internal or to the item functions. Content is bound to a presentation that places
 * it, with a default place that differs for submenus. Groups and labels meet through the
 * groupLabels list, which a label fills and a group reads.
 */
import { idFragment } from '#renderer/kit/core/page/attributes.ts'
import { normalizeChord } from '#renderer/kit/core/page/chords.ts'
import { isApplePlatform, isRtlElement, listen } from '#renderer/kit/core/page/dom.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { onPartProps } from '#renderer/kit/core/parts/registry.ts'
import type { Cleanup, Loose, PartRecord } from '#renderer/kit/core/types.ts'
import { isOwnSlotEvent, popupContentAttrs } from '#renderer/kit/overlay/popupAttributes.ts'
import { placementOptionsFrom } from '#renderer/kit/popup/anchoredPlacement.ts'
import { initialPopupState, parseModalOption } from '#renderer/kit/popup/popupState.ts'
import type { PlacementOptions } from '#renderer/kit/popup/placementLayout.ts'
import { popupViewportSlot } from '#renderer/kit/popup/slots.ts'
import { pushStoreListEntry } from '#renderer/kit/popup/storeBindings.ts'
import type { ContentProps } from '#renderer/kit/popup/types.ts'
import { entryAttrs, flag, itemSelects, menuSelects, ownError, ownKey, registerEntry } from './itemSlots.ts'
import { createMenuBehavior } from './menuBehavior.ts'
import { bindLinkItem, selectMenuItem } from './selectItem.ts'
import { menuTriggerSlot } from './triggerSlot.ts'
import type { MenuApi, MenuOptions, MenuState } from './types.ts'

/** A submenu stands beside its entry, with its first item on the same line. */
function usualPlace(el: HTMLElement, menu: MenuApi): PlacementOptions {
  if (!menu.parentMenu) return { side: 'bottom', align: 'start' }
  const { paddingTop, borderTopWidth } = getComputedStyle(el)
  // How far the first item lies below the popup's outer edge: 4px of padding and 1px of border
  // make 5, and an alignOffset of -5 takes the popup back by as much.
  const inset = Number.parseFloat(paddingTop) + Number.parseFloat(borderTopWidth)
  return {
    side: isRtlElement(menu.triggerElement()) ? 'left' : 'right',
    align: 'start',
    sideOffset: 0,
    alignOffset: -inset,
  }
}

function bindContent(el: HTMLElement, part: PartRecord<MenuState, MenuApi>): Cleanup {
  const { api } = part
  const props = (): ContentProps => part.props
  let usual: PlacementOptions | undefined
  // The behaviour must have set its presentation by now. drillIn is given just to a submenu, since
  // it reads the parent's popup.
  return api.internal.presentation!.bind(el, {
    anchor: () => api.anchor(el, props().anchor) as Loose,
    // The usual place is worked out at the first placing and kept for as long as this element is
    // bound, so the computed styles aren't read each time.
    position: () => placementOptionsFrom(props(), (usual ??= usualPlace(el, api)), null),
    rendered: (follow) => onPartProps(part, follow),
    initialFocus: api.internal.runPendingFocus,
    ...(api.parentMenu && { drillIn: () => [api.parentMenu!.popupElement(), api.triggerElement()] as const }),
  })
}

/**
 * Label and group both build the id here, so that aria-labelledby finds the label.
 */
export const groupLabelId = (id: string, group = '') => `${id}-label-${idFragment(group)}`

/** Things to do, in a list that opens from a button, an area or an entry of another menu. */
export const menu = definePrimitive({
  name: 'menu',
  options: {
    open: 'boolean',
    defaultOpen: 'boolean',
    onOpenChange: 'callback',
    onOpenChangeComplete: 'callback',
    onPayloadChange: 'callback',
    onAction: 'action',
    pendingAnnouncement: 'string',
    onCheckedChange: 'callback',
    onValueChange: 'callback',
    items: 'value',
    itemShortcuts: 'boolean',
    loop: 'boolean',
    delay: 'number',
    modal: parseModalOption,
    dismissible: 'boolean',
    onDismissAttempt: 'callback',
    container: 'value',
    controller: 'value',
    parent: 'value',
    presentation: 'string',
  },
  state: (options: MenuOptions): MenuState => ({
    ...initialPopupState(options),
    highlighted: null,
    values: {},
    openChild: null,
    apple: isApplePlatform(),
    groupLabels: [],
    shortcutItems: undefined,
    pending: [],
    error: null,
  }),
  // open is passed on just when the page controls it: an undefined one would overwrite the menu's
  // own state. Shortcuts are switched off by an exact false, so leaving itemShortcuts out keeps
  // them on.
  sync({ open, items, itemShortcuts }) {
    const shortcutItems = itemShortcuts === false ? undefined : items
    return open === undefined ? { shortcutItems } : { shortcutItems, open }
  },
  live: ['highlighted', 'shortcutItems'],
  api: createMenuBehavior,
  slots: (slot) => ({
    trigger: menuTriggerSlot(slot),

    content: slot({
      props: {
        side: 'string',
        align: 'string',
        sideOffset: 'number',
        alignOffset: 'number',
        collisionPadding: 'number',
        arrowPadding: 'number',
        container: 'value',
        anchor: 'value',
        finalFocus: 'value',
        keepMounted: 'boolean',
      },
      role: 'menu',
      keys: [
        ...['ArrowDown', 'ArrowUp', 'ArrowRight', 'ArrowLeft', 'Home', 'End', 'PageUp', 'PageDown'],
        ...['Enter', 'Space', 'Escape', 'Tab', 'typeahead'],
      ],
      selects: menuSelects,
      // A submenu shows the payload of the root menu, not one from its own state.
      state: ({ open, presentation, payload }, { api }) => ({
        ...{ open, presentation, nested: !!api.parentMenu },
        payload: api.parentMenu ? api.root.getPayload() : payload,
      }),
      present: ({ mounted }, { props }) => mounted || !!props.keepMounted,
      attrs: (state, { id, api }) => ({
        ...popupContentAttrs(state, id),
        'aria-labelledby': api.internal.isLabelled() ? `${id}-trigger` : null,
        'data-presentation': state.presentation,
        'data-nested': flag(!!api.parentMenu),
      }),
      on: {
        keydown(event, { el, api }) {
          // React hands a key press in a submenu on to the menu it was opened from, too; without
          // this test one ArrowDown could move in both.
          if (isOwnSlotEvent(el, event, '[role="menu"]')) api.internal.onKeyDown(event)
        },
        focusin(event, { api }) {
          const entry = api.internal.entryOf(event.target as Element)
          // Focus is already on the entry, so just the highlight has to follow it.
          if (entry) api.internal.highlight(entry.key, { focus: false })
        },
        pointermove: (event, { api }) => api.internal.trackPointer(event),
        // The pointer has arrived in the submenu, so the parent no longer needs to watch its way
        // there. The top menu has no parent and does nothing.
        pointerenter: (_, { api }) => api.parentMenu?.internal.safeArea.stop(),
        pointerleave: (event, { api }) => api.internal.leaveContent(event),
      },
      bind: bindContent,
    }),

    viewport: popupViewportSlot(slot),

    shortcut: slot({ selects: menuSelects, attrs: () => ({ 'aria-hidden': 'true', translate: 'no' }) }),

    item: slot({
      props: {
        id: 'id',
        value: 'string',
        label: 'string',
        disabled: 'boolean',
        destructive: 'boolean',
        shortcut: 'string',
        closeOnSelect: 'boolean',
        onSelect: 'action',
      },
      role: 'menuitem',
      focus: 'roving',
      selects: itemSelects({ highlighted: ownKey, pending: ownKey, error: ownError }),
      // error holds one item's failure at a time, so an item compares the key before it shows the
      // reason.
      state: ({ highlighted, pending, error }, { key, props }) => ({
        highlighted: highlighted === key,
        disabled: !!props.disabled,
        pending: pending.includes(key),
        error: error?.key === key ? error.reason : undefined,
      }),
      attrs({ pending, apple }, { id, key, props }) {
        const isPending = pending.includes(key)
        // Order counts: aria-disabled comes after entryAttrs so that a pending item is marked too,
        // even if its disabled prop isn't set.
        return {
          ...entryAttrs(id, key, props.disabled),
          'aria-disabled': props.disabled || isPending ? 'true' : null,
          'aria-busy': isPending ? 'true' : null,
          'data-pending': flag(isPending),
          'data-destructive': flag(props.destructive),
          'aria-keyshortcuts': props.shortcut ? normalizeChord(props.shortcut, apple) : null,
        }
      },
      on: { pointermove: (event, { el, api }) => api.internal.hoverItem(el, event) },
      press: ({ key, props, api }, event) => selectMenuItem(api, key, props, event),
      bind(el, part) {
        const { api, key } = part
        const release = registerEntry(el, part, 'item', (event) => selectMenuItem(api, key, part.props, event))
        // The props go in as a function, since they may have changed between binding and the
        // click.
        const stop = listen(el, 'click', (event) => bindLinkItem(api, key, () => part.props, el, event))
        return () => {
          release()
          stop()
        }
      },
    }),

    group: slot({
      props: { id: 'id' },
      role: 'group',
      selects: menuSelects,
      attrs: ({ groupLabels }, { id, key }) => ({
        'aria-labelledby': groupLabels.includes(key) ? groupLabelId(id, key) : null,
      }),
    }),

    'group-label': slot({
      props: { id: 'id', group: 'string' },
      selects: menuSelects,
      attrs: (_, { id, props }) => ({ id: groupLabelId(id, props.group) }),
      // Adds the label's group to the list, where the group slot looks for its own key before it
      // names a label. The group is read once, when the label is bound.
      bind: (_, { store, props }) => pushStoreListEntry(store, 'groupLabels', props.group ?? ''),
    }),

    separator: slot({
      role: 'separator',
      selects: menuSelects,
      attrs: () => ({ 'aria-orientation': 'horizontal' }),
    }),
  }),
  agent: { actions: ['setOpen'] },
})
