/** What the entries of a menu have in common. */
import type { Attributes, Cleanup, PartRecord } from '#renderer/kit/core/types.ts'
import { idFragment } from '#renderer/kit/core/page/attributes.ts'
import { textLabel } from '#renderer/kit/overlay/typeahead.ts'
import { type ChangeDetector, type EntrySpec, slotSelects } from '#renderer/kit/popup/slotSelects.ts'
import type { MenuApi, MenuEntry, MenuState } from './types.ts'

export const flag = (on: boolean | undefined) => (on ? '' : null)

const none: readonly never[] = []

/** What concerns a menu as a whole. With hundreds of items, each would look again for nothing. */
const ofMenu: Record<string, EntrySpec> = {
  ...{ open: none, mounted: none, trigger: none, payload: none, titled: none, described: none, modal: none },
  ...{ presentation: none, openChild: none, groupLabels: none, shortcutItems: none },
}
const ofItems = { highlighted: none, values: none, pending: none, error: none }

/** For parts that depend on nothing but the choices named. */
export const itemSelects = (spec: Record<string, EntrySpec>) => slotSelects({ ...ofMenu, ...ofItems, ...spec })

/** For the parts around the items. */
export const menuSelects = slotSelects(ofItems)

export const ownKey: EntrySpec = ({ key }) => [key]

const errorMoved: ChangeDetector = (before: MenuState['error'], after: MenuState['error'], report) => {
  for (const error of [before, after]) if (error) report(error.key)
}
export const ownError: EntrySpec = { values: ({ key }) => [key], moved: errorMoved }

export const entryAttrs = (id: string, key: string, disabled: boolean | undefined): Attributes => ({
  id: `${id}-item-${idFragment(key)}`,
  tabindex: '-1',
  'aria-disabled': disabled ? 'true' : null,
  'data-disabled': flag(disabled),
})

export function registerEntry(
  el: HTMLElement,
  part: PartRecord<MenuState, MenuApi>,
  kind: MenuEntry['kind'],
  activate: (event: Event) => void,
): Cleanup {
  return part.api.internal.register({
    ...{ key: part.key, kind, el, activate },
    label: () => part.props.label ?? textLabel(el),
    disabled: () => el.getAttribute('aria-disabled') === 'true',
  })
}
