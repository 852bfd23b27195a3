/** A check box: on, off, or in part. In a group it shows whether the group's value holds its own, or stands for all. */
import { isDisabledState } from '#renderer/kit/collection/forms.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { liveAttrs } from '#renderer/kit/core/parts/liveAttributes.ts'
import { deriveStateFromOptions } from '#renderer/kit/core/state/derivations.ts'
import type { ChangeReason, Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import {
  CHECKABLE_OPTIONS,
  type Checked,
  type CheckableOptions,
  type CheckableOwner,
  checkableSlots,
  type CheckableState,
  checkableStateAttrs,
  checkableView,
  createCheckableController,
  initialCheckableState,
  syncCheckable,
} from './checkable.ts'
import type { CheckboxGroupApi } from './checkboxGroup.ts'
import { bindIndicator } from './indicator.ts'

export interface CheckboxOptions extends CheckableOptions {
  /** Stands for the whole group. */
  parent?: boolean
  group?: CheckboxGroupApi
}

export interface CheckboxState extends CheckableState {
  /** The mark is on its way out. */
  exiting: boolean
  /** Of one that stands for the group: the ids of the others. */
  controls: string | undefined
}

/** Also a text that comes from outside. */
export const parseCheckedOption = (text: string | null): Checked | undefined =>
  text === null ? undefined : text === 'indeterminate' ? text : text !== 'false'

/**
 * Members need values of their own: those without one all look up 'on', and would go on and off
 * together.
 */
const checkedIn = (group: CheckboxGroupApi, { parent, value = 'on' }: CheckboxOptions): Checked =>
  parent ? group.parentChecked() : group.checked(value)

/**
 * In a group the group's value decides `checked`, whatever the box's own options say. The flags
 * add up: `disabled: false` in a disabled group is still disabled. For `name` and `form` the box's
 * own option goes first. A parent gets no name, because a form leaves out inputs without one, and
 * it is no value itself.
 */
function syncCheckbox(options: CheckboxOptions): Partial<CheckboxState> {
  const { group } = options
  const own = syncCheckable(options)
  if (!group) return own
  return {
    ...own,
    checked: checkedIn(group, options),
    name: options.parent ? undefined : (options.name ?? group.name()),
    disabled: Boolean(options.disabled) || group.disabled(),
    readOnly: Boolean(options.readOnly) || group.readOnly(),
    form: options.form ?? group.form(),
    controls: options.parent ? group.childIds() : undefined,
  }
}

export function createCheckboxApi(ctx: PrimitiveContext<CheckboxOptions, CheckboxState>) {
  const { store, options } = ctx
  const groupOf = () => options().group

  /** Writes into the group's value, and then shows what that means for this one. */
  function ownerOf(setOwn: (checked: Checked, details: ChangeReason) => boolean): CheckableOwner | undefined {
    const group = groupOf()
    if (!group) return undefined
    return {
      form: group.formOwner,
      // The group is written first. Only if it accepts is the own state set, and then from what
      // the group now holds rather than from `checked`, as a parent's state depends on the other
      // boxes. The group hears 'item-press' for a press, while the box's own change keeps the
      // reason 'press'.
      set(checked, details) {
        const { parent, value = 'on' } = options()
        const given = { ...details, reason: details.reason === 'press' ? 'item-press' : details.reason }
        const on = checked === true
        // Pressing a parent that is in part asks for on. If a disabled member is what keeps it in
        // part and all the others are on already, turning them on would change nothing, so `on &&
        // !true` turns them off instead.
        const accepted = parent
          ? group.setAll(on && !group.allEnabledChecked(), given)
          : group.setChild(value, on, given)
        if (accepted) setOwn(checkedIn(group, options()), details)
        return accepted
      },
    }
  }

  const api = createCheckableController(ctx, ownerOf)
  const hasIndicator = () => ctx.element('indicator') !== null
  // The last state seen, by which the listener below tells a change of `checked` from other writes
  // to the store.
  let { checked } = store.get()
  let changed = false

  // This is for a box that is turned off by its options: `exiting` is derived along with the new
  // `checked`, so that the indicator stays present for its way out. Without an indicator there is
  // nothing to wait for.
  deriveStateFromOptions(ctx, ['exiting'], (patch, state) =>
    patch.checked === false && state.checked !== false && hasIndicator() ? { exiting: true } : undefined,
  )
  ctx.onDestroy(
    store.subscribe(() => {
      // The remembered value is updated before `exiting` is written, so that a notice caused by
      // that write finds no change and stops. Turning the box on again sets `exiting` to false,
      // which ends an exit under way.
      const before = checked
      checked = store.get().checked
      if (checked === before) return
      changed = true
      store.set({ exiting: checked === false && hasIndicator() })
    }),
  )

  /** The group tells all its members of each change; each looks whether it is concerned. */
  function joinGroup(el: HTMLElement): Cleanup | undefined {
    const group = groupOf()
    if (!group) return undefined
    let registered: string | undefined
    let unregister: Cleanup | undefined
    let disabled = store.get().disabled
    // A parent isn't registered, since it stands for the members and isn't one. When `value`
    // changes, the old entry is removed before the new one is made, so that the element isn't held
    // under two values. The group gets a function for the disabled state and can ask for it at any
    // time.
    const update = () => {
      store.set(syncCheckbox(options()))
      const { parent, value = 'on' } = options()
      if (parent || registered === value) return
      unregister?.()
      registered = value
      unregister = group.register(value, el, () => isDisabledState(store.get()))
    }
    update()
    const stops = [
      group.subscribe(update),
      store.subscribe(() => {
        // The group has to hear when a member is disabled or enabled, because that changes which
        // boxes `allEnabledChecked` is about. The flag is flipped before the call, so that a
        // notice coming back from the group finds it up to date.
        update()
        if (disabled === store.get().disabled) return
        disabled = !disabled
        group.internal.refreshChildren()
      }),
    ]
    // Listening stops before the entry is removed, so that a notice about the removal no longer
    // writes to this box's store.
    return () => {
      for (const stop of stops) stop()
      unregister?.()
    }
  }

  return {
    ...api,
    // False until `checked` changes for the first time, and true from then on.
    isChanged: () => changed,
    internal: { ...api.internal, joinGroup, finishExit: () => store.set({ exiting: false }) },
  }
}

const checkboxView = (state: CheckboxState) => ({
  ...checkableView(state),
  indeterminate: state.checked === 'indeterminate',
})

export const checkbox = definePrimitive({
  name: 'checkbox',
  options: {
    ...CHECKABLE_OPTIONS,
    checked: parseCheckedOption,
    defaultChecked: parseCheckedOption,
    parent: 'boolean',
    group: 'value',
  },
  state: (options: CheckboxOptions): CheckboxState => ({
    ...initialCheckableState(options),
    exiting: false,
    controls: undefined,
  }),
  sync: syncCheckbox,
  live: ['controls'],
  controlled: ['checked'],
  api: createCheckboxApi,
  agent: { actions: ['setChecked'] },
  slots(slot) {
    const { root, input } = checkableSlots(slot, 'checkbox')
    return {
      root: slot({
        ...root,
        state: checkboxView,
        live: liveAttrs((state) => ({ 'aria-controls': state.controls || null })),
        // Membership lasts as long as the root element is bound: `joinGroup` returns the cleanup,
        // or undefined without a group.
        bind: (el, { api }) => api.internal.joinGroup(el),
      }),
      input,
      indicator: slot({
        props: { keepMounted: 'boolean' },
        // `exiting` keeps the mark in place after the box is off, until `finishExit` clears it.
        // With `keepMounted` it is present in every state.
        present: ({ checked, exiting }, { props }) => Boolean(props.keepMounted) || checked !== false || exiting,
        state: checkboxView,
        attrs: checkableStateAttrs,
        bind: (el, { api, store, props }) =>
          bindIndicator(el, {
            checked: api.getChecked,
            isChanged: api.isChanged,
            leaves: () => Boolean(props.keepMounted) || store.get().exiting,
            finishExit: api.internal.finishExit,
            subscribe: (listener) => store.subscribe(listener),
          }),
      }),
    }
  },
})
