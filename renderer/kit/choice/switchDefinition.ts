/** On or off, at once. */
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import {
  CHECKABLE_OPTIONS,
  type CheckableOptions,
  checkableSlots,
  checkableStateAttrs,
  checkableView,
  createCheckableController,
  initialCheckableState,
  syncCheckable,
} from './checkable.ts'

/**
 * Only on and off, with no third state. The shared checkable functions are typed for more than
 * that, hence the casts below.
 */
export type SwitchOptions = CheckableOptions<boolean>

export const switchDefinition = definePrimitive({
  name: 'switch',
  options: { ...CHECKABLE_OPTIONS, checked: 'boolean', defaultChecked: 'boolean' },
  state: (options: SwitchOptions) => initialCheckableState(options as CheckableOptions),
  sync: (options) => syncCheckable(options as CheckableOptions),
  controlled: ['checked'],
  api: (ctx) => createCheckableController(ctx as never),
  agent: { actions: ['setChecked'] },
  // The thumb reads the same state and attributes as the checkable's own parts, so it can be
  // styled by them.
  slots: (slot) => ({
    ...checkableSlots(slot, 'switch'),
    thumb: slot({ state: checkableView, attrs: checkableStateAttrs }),
  }),
})
