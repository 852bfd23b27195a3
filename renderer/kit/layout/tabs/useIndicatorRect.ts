import { type RefObject, useLayoutEffect, useState } from 'react'

export interface IndicatorRect {
  x: number
  width: number
  ready: boolean
  /** Not on the first placement: there is nowhere to come from. */
  animate: boolean
}

const nowhere: IndicatorRect = { x: 0, width: 0, ready: false, animate: false }

const tenth = (value: number) => Math.round(value * 10) / 10

function measure(list: HTMLElement, selector: string, last: IndicatorRect): IndicatorRect {
  const el = list.querySelector(selector)
  if (!el) return nowhere
  const [box, around] = [el.getBoundingClientRect(), list.getBoundingClientRect()]
  if (box.width <= 0 || around.width <= 0) return last
  return {
    x: tenth(box.left - around.left + list.scrollLeft),
    width: tenth(box.width),
    ready: true,
    animate: last.ready,
  }
}

/** Where the chosen item of a row stands. A new `key` says that another one may be chosen. */
export function useIndicatorRect(
  list: RefObject<HTMLElement | null>,
  selector: string,
  key: string | null | undefined,
): IndicatorRect {
  const [rect, setRect] = useState(nowhere)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key is there to measure again
  useLayoutEffect(() => {
    const el = list.current
    if (!el) return
    const update = () =>
      setRect((last) => {
        const now = measure(el, selector, last)
        const isSame = now.x === last.x && now.width === last.width && now.ready === last.ready
        return isSame ? last : now
      })
    update()
    const resizes = new ResizeObserver(update)
    // An item that grows, comes or goes shifts the others, while the row keeps its size.
    const watch = () => {
      resizes.disconnect()
      for (const box of [el, ...el.querySelectorAll(':scope > :not([aria-hidden])')]) resizes.observe(box)
    }
    const items = new MutationObserver(watch)
    watch()
    items.observe(el, { childList: true })
    return () => {
      resizes.disconnect()
      items.disconnect()
    }
  }, [list, selector, key])
  return rect
}
