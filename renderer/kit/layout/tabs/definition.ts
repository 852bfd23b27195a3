/** One of several panels, chosen by its tab. */
import { itemIconSlot } from '#renderer/kit/collection/itemIcon.ts'
import { parseOrientation } from '#renderer/kit/collection/navigation.ts'
import { idFragment } from '#renderer/kit/core/page/attributes.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { liveAttrs } from '#renderer/kit/core/parts/liveAttributes.ts'
import type { Attributes } from '#renderer/kit/core/types.ts'
import { hiddenAttr } from '#renderer/kit/layout/disclosure/findable.ts'
import { slotSelects } from '#renderer/kit/popup/slotSelects.ts'
import { createTabsApi, type TabsOptions, type TabsState } from './tabsApi.ts'

/**
 * Shared by tab and panel: equal values make the two a pair.
 */
interface ValueProps {
  value?: string
}

const flag = (on: boolean | undefined) => (on ? '' : null)
const valueIn = ({ value }: ValueProps) => value ?? ''

/**
 * Tab and panel ids come from the same root id and value, so each side can name the other without
 * looking it up.
 */
const tabId = (id: string, value: string) => `${id}-tab-${idFragment(value)}`
/**
 * The panel always names its tab, while the tab names this id only as long as `state.panels` lists
 * the value, so that aria-controls does not point at an absent panel.
 */
const panelId = (id: string, value: string) => `${id}-panel-${idFragment(value)}`

const common = ({ orientation, direction }: TabsState): Attributes => ({
  'data-orientation': orientation,
  'data-activation-direction': direction,
})

/**
 * Used for the first state and for every later sync, so a setting that is dropped falls back to
 * the same default both times.
 */
const settingsOf = ({ orientation, hiddenUntilFound = false }: TabsOptions) => ({
  orientation: parseOrientation(orientation, 'horizontal' as const),
  hiddenUntilFound,
})

const own = ({ props }: { props: ValueProps }) => [valueIn(props)]
/**
 * The null key makes a part follow the state in which no value is chosen as well.
 */
const ownOrNone = ({ props }: { props: ValueProps }) => [valueIn(props), null]

/**
 * Declares state, options and slots only; selection, keys, focus and binding are handed to the
 * api, which tab and panel ask whether they are shown.
 */
export const tabs = definePrimitive({
  name: 'tabs',
  options: {
    value: 'string',
    defaultValue: 'string',
    onValueChange: 'callback',
    orientation: 'string',
    activation: 'string',
    loop: 'boolean',
    hiddenUntilFound: 'boolean',
    controller: 'value',
  },
  // The controlled value comes first, then the default, then null for no choice yet.
  state: (options: TabsOptions): TabsState => ({
    value: options.value ?? options.defaultValue ?? null,
    ...settingsOf(options),
    direction: 'none',
    exiting: [],
    stop: null,
    panels: [],
    elements: {},
  }),
  // An uncontrolled root leaves `value` out of the update. Writing it here would overwrite what
  // the person has selected with each new set of options.
  sync: (options) =>
    options.value === undefined ? settingsOf(options) : { ...settingsOf(options), value: options.value },
  live: ['panels'],
  controlled: ['value'],
  agent: { actions: ['setValue'], closed: true, reveals: true },
  api: createTabsApi,
  // What a slot reads from the state has to agree with its `selects`. An empty list there marks a
  // part of the state which that slot does not read.
  slots: (slot) => ({
    root: slot({
      state: ({ value, orientation, direction }) => ({ value, orientation, direction }),
      attrs: common,
    }),
    list: slot({
      role: 'tablist',
      keys: ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End', 'Enter', 'Space'],
      state: ({ orientation }) => ({ orientation }),
      attrs: (state) => ({
        ...common(state),
        'aria-orientation': state.orientation === 'vertical' ? 'vertical' : null,
      }),
      on: { keydown: (event, { api }) => api.internal.keydown(event) },
    }),
    tab: slot({
      role: 'tab',
      focus: 'roving',
      props: { value: 'string', disabled: 'boolean' },
      selects: slotSelects({
        value: ownOrNone,
        // The tab stop is matched by the part's key, not by its value; null covers the time before
        // a stop is set.
        stop: ({ key }) => [key, null],
        exiting: [],
        panels: own,
        elements: own,
      }),
      // Asks the same question as attrs does, so the reported state and aria-selected agree.
      state: (state, view) => ({
        selected: view.api.internal.shows(state, view),
        disabled: Boolean(view.props.disabled),
      }),
      // The type attribute is given only to real buttons, and a tab whose element is not recorded
      // yet counts as one; a tab rendered as a link gets none. Disabled is told by aria-disabled
      // alone, so the arrows can still focus such a tab.
      attrs(state, view) {
        const { id, props, api } = view
        const value = valueIn(props)
        const selected = api.internal.shows(state, view)
        return {
          id: tabId(id, value),
          type: (state.elements[value] ?? 'button') === 'button' ? 'button' : null,
          tabindex: api.internal.tabIndex(state, view),
          'aria-selected': String(selected),
          'aria-disabled': props.disabled ? 'true' : null,
          'data-selected': flag(selected),
          'data-disabled': flag(props.disabled),
          ...common(state),
        }
      },
      live: liveAttrs((state: TabsState, { id, props }) => ({
        'aria-controls': state.panels.includes(valueIn(props)) ? panelId(id, valueIn(props)) : null,
      })),
      // A press on a disabled tab is passed on too, with the flag, and the api decides what
      // becomes of it.
      press: ({ el, props, api }, event) => api.internal.press(el, valueIn(props), Boolean(props.disabled), event),
      bind: (el, part) => part.api.internal.bindTab(el, part),
    }),
    'tab-icon': itemIconSlot({ item: '[role="tab"]', list: '[role="tablist"]' }),
    indicator: slot({
      role: 'presentation',
      state: ({ orientation, direction }) => ({ orientation, direction }),
      attrs: common,
      bind: (el, { api }) => api.internal.bindIndicator(el),
    }),
    panel: slot({
      role: 'tabpanel',
      props: { value: 'string', keepMounted: 'boolean', hiddenUntilFound: 'boolean' },
      selects: slotSelects({ value: ownOrNone, exiting: own, stop: [], panels: [], elements: [] }),
      state: (state, { props, api }) => ({ selected: api.internal.showsPanel(state, valueIn(props)) }),
      // A panel stays in the document for any one of four reasons: it is to be kept, the browser's
      // search should find it, it is shown, or it is still leaving. The panel's own
      // hiddenUntilFound wins over the root's, even when it is false.
      present: (state, { props, api }) =>
        Boolean(props.keepMounted) ||
        (props.hiddenUntilFound ?? state.hiddenUntilFound) ||
        api.internal.showsPanel(state, valueIn(props)) ||
        state.exiting.includes(valueIn(props)),
      // A leaving panel is neither selected nor hidden. Going from a to b with "a" in `exiting`,
      // panel a loses data-selected at once but stays visible until it is taken off that list.
      attrs(state, { id, props, api }) {
        const value = valueIn(props)
        const selected = api.internal.showsPanel(state, value)
        const findable = props.hiddenUntilFound ?? state.hiddenUntilFound
        return {
          id: panelId(id, value),
          'aria-labelledby': tabId(id, value),
          hidden: hiddenAttr(selected || state.exiting.includes(value), findable),
          'data-selected': flag(selected),
          ...common(state),
        }
      },
      bind: (el, part) => part.api.internal.bindPanel(el, part),
    }),
  }),
})
