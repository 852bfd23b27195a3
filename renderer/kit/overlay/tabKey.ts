/** What Tab does inside a popup. */
import { nextTabbableAfter, positiveTabOrder, radioGroupOf, tabbablesIn } from '#renderer/kit/core/focus/tabbing.ts'
import { activeElementDeep } from '#renderer/kit/core/page/dom.ts'
import type { TabMode } from '#renderer/kit/core/types.ts'

interface TabSurroundings {
  mode: TabMode
  content: HTMLElement
  trigger: HTMLElement | null
  close(): void
}

/**
 * In 'close' mode the popup goes but the event is left alone, so the browser still moves the focus
 * by itself. Any mode besides 'native', 'close' and 'trap' is handled as part of the page's flow.
 */
export function handleTab(event: KeyboardEvent, { mode, content, trigger, close }: TabSurroundings): void {
  if (mode === 'native') return
  if (mode === 'close') {
    close()
    return
  }
  const tabbables = tabbablesIn(content)
  const focused = activeElementDeep(content.ownerDocument) as HTMLElement | null
  const target =
    mode === 'trap'
      ? nextInTrap(event.shiftKey, tabbables, focused, content)
      : nextInFlow(event.shiftKey, tabbables, focused, content, trigger)
  // No target means that the browser's own step will do, so its default must stay. Preventing it
  // before this check would leave the focus stuck.
  if (!target) return
  event.preventDefault()
  target.focus({ preventScroll: true })
}

const isAtStart = (list: HTMLElement[], focused: Element | null, content: Element) =>
  !list.length || focused === list[0] || focused === content

/**
 * Focus on the popup itself doesn't count here, as it does at the start: going forward from it,
 * the browser reaches the first entry unaided.
 */
const isAtEnd = (list: HTMLElement[], focused: Element | null) => !list.length || focused === list.at(-1)

/** Round and round. What the browser would do anyway is left to it. */
function nextInTrap(back: boolean, tabbables: HTMLElement[], focused: HTMLElement | null, content: HTMLElement) {
  const first = positiveTabOrder(tabbables, content)
  if (first.length) return nextByTabIndex(back, first, tabbables, focused, content)
  if (back && isAtStart(tabbables, focused, content)) return tabbables.at(-1) ?? content
  if (!back && isAtEnd(tabbables, focused)) return tabbables[0] ?? content
  const at = focused ? tabbables.indexOf(focused) : -1
  const neighbour = at < 0 ? undefined : tabbables[at + (back ? -1 : 1)]
  if (!(neighbour instanceof HTMLInputElement) || neighbour.checked) return undefined
  // The browser would look for the chosen button of the group, which can't be reached.
  const group = radioGroupOf(neighbour)
  // Only a step into the group from outside is taken over, and only if some button in it is
  // checked.
  return group.some(({ checked }) => checked) && !group.includes(focused as HTMLInputElement) ? neighbour : undefined
}

function nextByTabIndex(
  back: boolean,
  first: HTMLElement[],
  tabbables: HTMLElement[],
  focused: HTMLElement | null,
  content: HTMLElement,
) {
  const order = [...first, ...tabbables.filter((el) => !first.includes(el))]
  if (focused === content) return back ? order.at(-1) : order[0]
  const at = focused ? order.indexOf(focused) : -1
  if (at < 0) return undefined
  // Adding the length keeps the index from falling below zero: back from 0 of 3 gives (0 - 1 + 3)
  // % 3 = 2, the last.
  const next = order[(at + (back ? -1 : 1) + order.length) % order.length]!
  // Without a positive tabindex on either side, the step is left to the browser. So is going
  // forward from a shadow host with tabbables inside, which would otherwise be skipped.
  const leavesToBrowser = focused!.tabIndex <= 0 && next.tabIndex <= 0
  const goesInside = !back && focused!.shadowRoot && tabbablesIn(focused!.shadowRoot).length > 0
  return leavesToBrowser || goesInside ? undefined : next
}

/** As if the popup stood behind its trigger. */
function nextInFlow(
  back: boolean,
  tabbables: HTMLElement[],
  focused: HTMLElement | null,
  content: HTMLElement,
  trigger: HTMLElement | null,
) {
  if (!trigger) return undefined
  if (back) return isAtStart(tabbables, focused, content) ? trigger : undefined
  return isAtEnd(tabbables, focused) ? nextTabbableAfter(trigger, content) : undefined
}
