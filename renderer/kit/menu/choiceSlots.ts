/** Items that are on or off, and items of which one is chosen. */
import { startEnterTransition } from '#renderer/kit/core/focus/transitions.ts'
import { checkedStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import type { Loose, PartView, PrimitiveExtension, SlotBuilder } from '#renderer/kit/core/types.ts'
import { groupLabelId } from './definition.ts'
import { entryAttrs, flag, itemSelects, ownKey, registerEntry } from './itemSlots.ts'
import { radioKey } from './menuActions.ts'
import { chooseRadioItem, toggleCheckboxItem } from './selectItem.ts'
import type { MenuApi, MenuState } from './types.ts'

const slot: SlotBuilder<MenuState, MenuApi> = (given) => given

type View = PartView<MenuApi>

/**
 * A radio item holds no checked flag of its own: it is chosen when its group's value equals its
 * own.
 */
const isRadioChosen = ({ props, api }: View) => api.radioValue(props.group) === props.value

/** The item that an indicator stands in. */
function indicatorState({ props, api }: View): { checked: boolean; disabled: boolean } {
  // The indicator knows its item by kind and key, so the item's props are looked up. If none are
  // found, it counts as unchecked and not disabled.
  const item = api.itemProps(props.item, props.itemKey)
  if (!item) return { checked: false, disabled: false }
  // A group named on the indicator goes before the item's own. Radio items are compared with their
  // group's value; anything else is read as a checkbox.
  const checked =
    props.item === 'radio-item' ? api.radioValue(props.group ?? item.group) === item.value : api.checkboxValue(item)
  return { checked, disabled: !!item.disabled }
}

/**
 * The place in values that the indicator depends on: for a radio item the key of its group, for a
 * checkbox the key of the item.
 */
const indicatorValueKey = ({ props }: PartView<Loose>) =>
  props.item === 'radio-item' ? radioKey(props.group) : props.itemKey

export const MENU_CHOICE_EXTENSION: PrimitiveExtension = {
  slots: {
    'checkbox-item': slot({
      props: {
        value: 'string',
        label: 'string',
        disabled: 'boolean',
        checked: 'boolean',
        defaultChecked: 'boolean',
        onCheckedChange: 'callback',
        closeOnSelect: 'boolean',
      },
      role: 'menuitemcheckbox',
      focus: 'roving',
      selects: itemSelects({ highlighted: ownKey, values: ownKey }),
      // The checked value comes from the api, not from the selected state, so selects has to name
      // the key it is kept under.
      state: ({ highlighted }, { key, props, api }) => ({
        highlighted: highlighted === key,
        disabled: !!props.disabled,
        checked: api.checkboxValue(props),
      }),
      attrs(_, { id, key, props, api }) {
        const checked = api.checkboxValue(props)
        return {
          ...entryAttrs(id, key, props.disabled),
          'aria-checked': String(checked),
          ...checkedStateAttrs(checked),
        }
      },
      on: { pointermove: (event, { el, api }) => api.internal.hoverItem(el, event) },
      press: ({ props, api }, event) => toggleCheckboxItem(api, props, event),
      // The entry's own callback leads to the same toggle as a press. part.props is read when the
      // event comes, so it takes the props of that moment.
      bind: (el, part) =>
        registerEntry(el, part, 'checkbox', (event) => toggleCheckboxItem(part.api, part.props, event)),
    }),

    'radio-group': slot({
      props: { id: 'id', name: 'id', value: 'string', defaultValue: 'string', onValueChange: 'callback' },
      role: 'group',
      selects: itemSelects({ groupLabels: ownKey, values: ({ key }) => [radioKey(key)] }),
      // The group asks with its own key and its items with props.group, so the two have to match
      // for an item to show as checked.
      state: (_, { key, api }) => ({ value: api.radioValue(key) }),
      // Names the label just while one is registered for this key; otherwise the attribute would
      // point to an id that no element has.
      attrs: ({ groupLabels }, { id, key }) => ({
        'aria-labelledby': groupLabels.includes(key) ? groupLabelId(id, key) : null,
      }),
    }),

    'radio-item': slot({
      props: {
        id: 'id',
        group: 'string',
        value: 'string',
        label: 'string',
        disabled: 'boolean',
        closeOnSelect: 'boolean',
      },
      role: 'menuitemradio',
      focus: 'roving',
      selects: itemSelects({ highlighted: ownKey, values: ({ props }) => [radioKey(props.group)] }),
      state: ({ highlighted }, { id, key, props, api }) => ({
        highlighted: highlighted === key,
        disabled: !!props.disabled,
        checked: isRadioChosen({ id, key, props, api }),
      }),
      attrs(_, { id, key, props, api }) {
        const checked = isRadioChosen({ id, key, props, api })
        // The group is part of the entry's name, so one value may stand in two groups: 'small'
        // gives 'text-small' in one and 'icon-small' in the other.
        return {
          ...entryAttrs(id, `${props.group}-${props.value}`, props.disabled),
          'aria-checked': String(checked),
          ...checkedStateAttrs(checked),
        }
      },
      on: { pointermove: (event, { el, api }) => api.internal.hoverItem(el, event) },
      press: ({ props, api }, event) => chooseRadioItem(api, props, event),
      bind: (el, part) => registerEntry(el, part, 'radio', (event) => chooseRadioItem(part.api, part.props, event)),
    }),

    'item-indicator': slot({
      props: { id: 'id', item: 'string', itemKey: 'string', group: 'string', keepMounted: 'boolean' },
      selects: itemSelects({ values: (view) => [indicatorValueKey(view)] }),
      state: (_, view) => indicatorState(view),
      // An unchecked indicator leaves the page unless keepMounted holds it there.
      present: (_, view) => !!view.props.keepMounted || indicatorState(view).checked,
      attrs(_, view) {
        const { checked, disabled } = indicatorState(view)
        return { 'aria-hidden': 'true', ...checkedStateAttrs(checked), 'data-disabled': flag(disabled) }
      },
      // One that is kept mounted but unchecked has nothing to bring in, so no transition starts.
      bind: (el, part) => (indicatorState(part).checked ? startEnterTransition(el) : undefined),
    }),
  },
}
