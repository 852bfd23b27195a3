/**
 * Where a trigger stood when its popup opened. If it is gone when the popup closes (a menu has deleted its own row), the
 * focus goes to what stands there now.
 */
import { follows } from '#renderer/kit/core/focus/documentOrder.ts'
import { tabbablesIn } from '#renderer/kit/core/focus/tabbing.ts'

/** From the trigger up to what lies below the body. */
export type TriggerPlace = readonly { node: Element; next: Element | null; previous: Element | null }[]

export function placeOfTrigger(trigger: Element | null): TriggerPlace {
  const place = []
  for (let node = trigger; node && node !== node.ownerDocument.body; node = node.parentElement) {
    place.push({ node, next: node.nextElementSibling, previous: node.previousElementSibling })
  }
  return place
}

/** The nearest element that takes the focus, after the place if there is one, outside the popup. */
export function tabbableNear(place: TriggerPlace, popup: Element): HTMLElement | undefined {
  const trigger = place[0]?.node
  if (!trigger) return undefined
  const ancestors = [...place.slice(1).map(({ node }) => node), popup.ownerDocument.body]
  const candidatesIn = (root: Element) => tabbablesIn(root).filter((el) => !popup.contains(el))

  if (trigger.isConnected && !popup.contains(trigger)) {
    for (const ancestor of ancestors) {
      const others = candidatesIn(ancestor).filter((el) => !trigger.contains(el))
      const found = others.find((el) => follows(trigger, el)) ?? others.findLast((el) => follows(el, trigger))
      if (found) return found
    }
    return undefined
  }

  const removed = place.findIndex(({ node }, at) => !node.isConnected && ancestors[at]!.isConnected)
  if (removed < 0) return undefined
  const { next, previous } = place[removed]!
  const [parent, ...higher] = ancestors.slice(removed)
  const stillThere = (sibling: Element | null) => (sibling?.parentElement === parent ? sibling : null)
  const [after, before] = [stillThere(next), stillThere(previous)]
  const isAfter = (el: Element) => {
    if (after) return after.contains(el) || follows(after, el)
    if (before) return follows(before, el) && !before.contains(el)
    return follows(parent!, el)
  }
  for (const ancestor of [parent!, ...higher]) {
    const candidates = candidatesIn(ancestor)
    const earlier = before && candidates.findLast((el) => before.contains(el) || follows(el, before))
    const found = candidates.find(isAfter) ?? earlier ?? candidates[0]
    if (found) return found
  }
  return undefined
}
