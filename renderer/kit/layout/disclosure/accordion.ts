/** Several headings, and what they open: one at a time, or as many as one likes. */
import { bindFormDisabled, isDisabledState } from '#renderer/kit/collection/forms.ts'
import { idFragment, openStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { liveAttrs } from '#renderer/kit/core/parts/liveAttributes.ts'
import { slotSelects } from '#renderer/kit/popup/slotSelects.ts'
import { type AccordionOptions, type AccordionState, createAccordionApi, isLockedOpen } from './accordionApi.ts'
import {
  activateOnKey,
  bindDisclosurePanel,
  focusWithoutScroll,
  makeButtonLike,
  subscribeStoreAndProps,
} from './disclosurePanel.ts'
import { hiddenAttr } from './findable.ts'

interface ItemProps {
  value?: string
  disabled?: boolean
}

const flag = (on: boolean) => (on ? '' : null)
/**
 * Items without a value all share the empty key, so they would open and close as one. The other
 * parts declare `value` as required and taken from their item.
 */
const keyOf = ({ value }: ItemProps) => value ?? ''

/**
 * Used for the first state and for each sync, so an option that is taken away falls back to the
 * same default that it started with.
 */
const settingsOf = (options: AccordionOptions) => ({
  multiple: options.multiple ?? false,
  collapsible: options.collapsible ?? true,
  disabled: options.disabled ?? false,
  keepMounted: options.keepMounted ?? false,
  hiddenUntilFound: options.hiddenUntilFound ?? false,
})

type ItemDisabled = (key: string) => boolean

/**
 * What the parts of an item have in common. An item is disabled by the whole accordion, by the
 * part's own prop or by what is known of the item under its key. `index` stays undefined until the
 * key is among `state.items`.
 */
const itemState = (state: AccordionState, props: ItemProps, isItemDisabled: ItemDisabled) => {
  const key = keyOf(props)
  const index = state.items.indexOf(key)
  return {
    open: state.value.includes(key),
    disabled: isDisabledState(state) || Boolean(props.disabled) || isItemDisabled(key),
    index: index < 0 ? undefined : index,
  }
}

const itemAttrs = (state: AccordionState, props: ItemProps, isItemDisabled: ItemDisabled) => {
  const { open, disabled } = itemState(state, props, isItemDisabled)
  return { ...openStateAttrs(open), 'data-disabled': flag(disabled) }
}

/**
 * Names the one key that a slot depends on. In `selects`, an empty list stands for a part of the
 * state that the slot doesn't read, so keep these in step with what `state` and `attrs` use.
 */
const own = ({ props }: { props: ItemProps }) => [keyOf(props)]
const ofItem = { value: { kind: 'string', from: 'item', required: true } } as const

/**
 * Trigger and panel refer to each other by these ids, so both sides have to build them from the
 * same id and key.
 */
const triggerId = (id: string, key: string) => `${id}-trigger-${idFragment(key)}`
const panelId = (id: string, key: string) => `${id}-panel-${idFragment(key)}`

/**
 * A panel that is closing is no longer in `value` but still in `exiting`, and remains visible
 * until its exit has finished.
 */
const isShown = ({ value, exiting }: AccordionState, key: string) => value.includes(key) || exiting.includes(key)

interface PanelProps {
  keepMounted?: boolean
  hiddenUntilFound?: boolean
}

/**
 * The panel's own setting wins, even when it is `false`; only when it is left out does the
 * accordion's apply.
 */
const isFindable = (state: AccordionState, { hiddenUntilFound }: PanelProps) =>
  hiddenUntilFound ?? state.hiddenUntilFound

export const accordion = definePrimitive({
  name: 'accordion',
  options: {
    value: 'list',
    defaultValue: 'list',
    onValueChange: 'callback',
    multiple: 'boolean',
    collapsible: 'boolean',
    disabled: 'boolean',
    keepMounted: 'boolean',
    hiddenUntilFound: 'boolean',
    controller: 'value',
  },
  // A given `value` goes before `defaultValue`, and without either everything starts closed. The
  // lists below start empty, as parts enter them only once they are bound.
  state: (options: AccordionOptions): AccordionState => ({
    value: options.value ?? options.defaultValue ?? [],
    ...settingsOf(options),
    formDisabled: false,
    exiting: [],
    panels: [],
    items: [],
  }),
  // Without a `value` option the key is left out altogether, so a sync of other options doesn't
  // close what the user has opened.
  sync: (options) =>
    options.value === undefined ? settingsOf(options) : { ...settingsOf(options), value: options.value },
  live: ['panels', 'items'],
  controlled: ['value'],
  agent: {
    actions: ['setValue', 'open', 'close', 'toggle', 'openAll', 'closeAll'],
    closed: true,
    reveals: true,
  },
  api: createAccordionApi,
  slots: (slot) => ({
    root: slot({
      state: (state) => ({ value: state.value, disabled: isDisabledState(state), multiple: state.multiple }),
      attrs: (state) => ({ 'data-disabled': flag(isDisabledState(state)) }),
      bind(el, { store, api }) {
        // Both bindings hand back a function that ends them, and both have to be called when the
        // root goes.
        const stops = [bindFormDisabled(el, store), api.internal.watchOrder(el)]
        return () => {
          for (const stop of stops) stop()
        }
      },
    }),
    item: slot({
      props: { value: 'id', disabled: 'boolean', onOpenChange: 'callback', onOpenChangeComplete: 'callback' },
      selects: slotSelects({ value: own, exiting: [], panels: [] }),
      state: (state, { props, api }) => itemState(state, props, api.internal.isItemDisabled),
      attrs: (state, { props, api }) => itemAttrs(state, props, api.internal.isItemDisabled),
      live: liveAttrs((state: AccordionState, { props }) => {
        const index = state.items.indexOf(keyOf(props))
        return { 'data-index': index < 0 ? null : String(index) }
      }),
      bind: (el, { props, api }) => api.internal.registerItem(keyOf(props), el),
    }),
    header: slot({
      props: ofItem,
      selects: slotSelects({ value: own, exiting: [], panels: [] }),
      state: (state, { props, api }) => itemState(state, props, api.internal.isItemDisabled),
      attrs: (state, { props, api }) => itemAttrs(state, props, api.internal.isItemDisabled),
    }),
    trigger: slot({
      props: { ...ofItem, disabled: 'boolean' },
      focus: 'native',
      selects: slotSelects({ value: own, exiting: [], panels: own }),
      state: (state, { props, api }) => itemState(state, props, api.internal.isItemDisabled),
      attrs(state, { id, props, api }) {
        const key = keyOf(props)
        const { open, disabled } = itemState(state, props, api.internal.isItemDisabled)
        // An item that may not be closed is announced as disabled through `aria-disabled`, but
        // doesn't get `data-disabled`, which follows the item's state alone. `aria-controls` is
        // set apart from these, and only while the panel is registered, so that it doesn't point
        // to an id that isn't there.
        return {
          id: triggerId(id, key),
          type: 'button',
          'aria-expanded': String(open),
          'aria-disabled': disabled || isLockedOpen(state, key) ? 'true' : null,
          ...itemAttrs(state, props, api.internal.isItemDisabled),
        }
      },
      live: liveAttrs((state: AccordionState, { id, props }) => ({
        'aria-controls': state.panels.includes(keyOf(props)) ? panelId(id, keyOf(props)) : null,
      })),
      on: { keydown: (event, { el }) => activateOnKey(event, el) },
      // The state is read at the time of the press, not from the last render. A disabled item
      // stops here, before focus moves or anything toggles.
      press({ el, props, store, api }, event) {
        if (itemState(store.get(), props, api.internal.isItemDisabled).disabled) return event.preventDefault()
        focusWithoutScroll(el)
        api.toggle(keyOf(props), { reason: 'trigger-press', event })
      },
      bind: makeButtonLike,
    }),
    panel: slot({
      props: { ...ofItem, keepMounted: 'boolean', hiddenUntilFound: 'boolean' },
      role: 'region',
      selects: slotSelects({ value: own, exiting: own, panels: [] }),
      state: (state, { props, api }) => itemState(state, props, api.internal.isItemDisabled),
      // The panel is rendered while it is open or closing, and also when closed if it is to stay
      // mounted or be found by the browser's search, which needs the content in the document.
      present: (state, { props }) =>
        isShown(state, keyOf(props)) || (props.keepMounted ?? state.keepMounted) || isFindable(state, props),
      attrs(state, { id, props, api }) {
        const key = keyOf(props)
        return {
          id: panelId(id, key),
          'aria-labelledby': triggerId(id, key),
          hidden: hiddenAttr(isShown(state, key), isFindable(state, props)),
          ...itemAttrs(state, props, api.internal.isItemDisabled),
        }
      },
      // The key is read once and used for every callback below, while `part.props` and the store
      // are read anew on each call, so changed settings take effect without binding again.
      bind(el, part) {
        const { store, api } = part
        const key = keyOf(part.props)
        const unregister = api.internal.registerPanel(key)
        const unbind = bindDisclosurePanel(el, {
          // Called with one size only, it uses that for the width too. The custom properties are
          // there for the stylesheet to animate between sizes.
          size(panel, height, width = height) {
            panel.style.setProperty('--accordion-panel-height', height)
            panel.style.setProperty('--accordion-panel-width', width)
          },
          isOpen: () => api.isOpen(key),
          isExiting: () => store.get().exiting.includes(key),
          isFindable: () => isFindable(store.get(), part.props),
          opening: () => api.internal.opening(key),
          // When the browser's search hits text in a closed panel, the item opens through the same
          // `open` as elsewhere, with a reason that tells it from a press.
          reveal: (event) => void api.open(key, { reason: 'find-in-page', event }),
          trigger: () => api.internal.trigger(key),
          subscribe: (listener) => subscribeStoreAndProps(part, listener),
          settled: (open) => api.internal.settled(key, open),
          exited: () => api.internal.finishExit(key),
        })
        // The panel is unbound first, so its callbacks have ended by the time the key is taken out
        // of the registry.
        return () => {
          unbind()
          unregister()
        }
      },
    }),
  }),
})
