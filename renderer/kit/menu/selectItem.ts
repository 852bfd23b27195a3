/** The presses of items. */
import { listen, newSelectEvent } from '#renderer/kit/core/page/dom.ts'
import { isThenable } from '#renderer/kit/core/state/action.ts'
import { opensElsewhere } from '#renderer/kit/popup/buttonLike.ts'
import type { MenuApi, MenuCheckboxProps, MenuItemProps, MenuRadioProps } from './types.ts'

/** Clicks that have chosen an item. */
const handled = new WeakSet<Event>()

export function selectMenuItem(
  menu: MenuApi,
  key: string,
  { disabled, value, closeOnSelect = true, onSelect }: MenuItemProps,
  event?: Event,
  selectEvent = event ?? newSelectEvent(),
): void {
  if (disabled || menu.isPending(key)) return
  if (event) handled.add(event)
  menu.clearError(key)
  const results = [onSelect?.(selectEvent)]
  const prevented = selectEvent.defaultPrevented
  if (!prevented && value !== undefined) results.push(menu.root.runAction(value, event))
  const closes = !prevented && closeOnSelect
  const finish = () => {
    if (closes) menu.action(undefined, event)
  }
  const waiting = results.filter(isThenable)
  if (waiting.length) menu.wait(key, Promise.all(waiting), finish)
  else finish()
}

/**
 * A link within the page is often followed by the page itself, which takes the click before the menu sees it. Once all
 * have heard the click, such an item counts as chosen too.
 */
export function bindLinkItem(
  menu: MenuApi,
  key: string,
  props: () => MenuItemProps,
  el: HTMLElement,
  click: MouseEvent,
): void {
  if (!el.matches('a[href]') || opensElsewhere(click, el)) return
  const stop = listen(el.ownerDocument.defaultView ?? window, 'click', (event) => {
    stop()
    if (event !== click || !click.defaultPrevented || handled.has(click)) return
    selectMenuItem(menu, key, props(), click, newSelectEvent())
  })
}

export function toggleCheckboxItem(menu: MenuApi, props: MenuCheckboxProps, event?: Event): void {
  if (props.disabled) return
  if (menu.setCheckbox(props, event) && props.closeOnSelect) menu.action(undefined, event)
}

export function chooseRadioItem(menu: MenuApi, props: MenuRadioProps, event?: Event): void {
  const { group = '', value = '', disabled, closeOnSelect } = props
  if (disabled) return
  const isChosen = menu.radioValue(group) === value || menu.setRadio(group, value, event)
  if (isChosen && closeOnSelect) menu.action(undefined, event)
}
