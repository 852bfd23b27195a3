/** The icon of a row, a tab or a toggle: it lets the style sheet keep the same room for the others in the list. */
import { injectStyleSheet } from '#renderer/kit/core/page/styleSheets.ts'
import { inMicrotask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup, SlotDefinition } from '#renderer/kit/core/types.ts'

export interface IconHosts {
  /** Selector of the element that the icon belongs to. */
  item: string
  /** Selector of the element around the items. */
  list?: string
}

/** A row within a list. */
export const OPTION_SELECTORS: IconHosts = { item: '[role="option"]', list: '[role="listbox"]' }

const holders = new WeakMap<Element, Map<string, number>>()

/** An empty attribute that stays as long as somebody holds it. */
export function countedAttribute(el: Element, name: string): Cleanup {
  let counts = holders.get(el)
  if (!counts) holders.set(el, (counts = new Map()))
  const add = (change: number) => {
    const count = (counts.get(name) ?? 0) + change
    counts.set(name, count)
    el.toggleAttribute(name, count > 0)
  }
  add(1)
  return () => add(-1)
}

/** Marks the item with `data-has-icon` and its list with `data-has-icons`, as soon as they are there. */
export function markIconHost(
  icon: Element,
  { item: itemSelector, list: listSelector }: IconHosts,
  subscribe: (listener: () => void) => Cleanup,
): Cleanup {
  let item: Element | null | undefined
  let list: Element | null | undefined
  let waiting: Cleanup | undefined
  const marks: Cleanup[] = []

  function find(): boolean {
    if (!item) {
      item = icon.parentElement?.closest(itemSelector)
      if (item) marks.push(countedAttribute(item, 'data-has-icon'))
    }
    if (!listSelector) return Boolean(item)
    if (!list) {
      list = item?.parentElement?.closest(listSelector)
      if (list) marks.push(countedAttribute(list, 'data-has-icons'))
    }
    return Boolean(list)
  }

  if (!find()) {
    waiting = inMicrotask(() => {
      waiting = undefined
      if (find()) return
      waiting = subscribe(() => {
        if (find()) waiting?.()
      })
    })
  }
  return () => {
    waiting?.()
    for (const release of marks) release()
  }
}

/** An arrow that means "onward" points the other way where text runs from right to left. */
export function installMirrorStyle(doc: Document): void {
  const mirrored = '[data-mirror][aria-hidden]'
  injectStyleSheet(
    doc,
    'ui-sdk-mirror',
    `@layer ui-sdk { :where(${mirrored}) { display: inline-block } :where(${mirrored}:dir(rtl)) { scale: -1 1 } }`,
  )
}

export const itemIconSlot = (hosts: IconHosts) =>
  ({
    props: { mirror: 'boolean', id: 'id', item: { kind: 'string', from: 'item.value' } },
    state: (_, { props }) => ({ mirror: Boolean(props.mirror) }),
    attrs: (_, { props }) => ({ 'aria-hidden': 'true', 'data-mirror': props.mirror ? '' : null }),
    bind(el, { store }) {
      installMirrorStyle(el.ownerDocument)
      return markIconHost(el, hosts, (listener) => store.subscribe(listener))
    },
  }) satisfies SlotDefinition
