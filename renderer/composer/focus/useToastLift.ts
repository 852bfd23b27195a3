/** Toasts appear where one types. A composer at the foot of the window lifts them above itself and its footer. */
import { type RefObject, useEffect } from 'react'
import { createStore } from 'zustand/vanilla'
import { useCenterCovered } from '#renderer/shell/stores/center.ts'

const VARIABLE = '--toast-bottom'
/** Farther from the window's foot than this, toasts have room below the composer. */
const NEAR_PX = 148
const GAP_PX = 12
/** However high the footer grows, toasts keep this much of the window. */
const ROOM_PX = 96

const footer = createStore<HTMLElement | null>(() => null)

/** A ref for what stands right above the composer and must stay in sight like it. */
export const liftToastsAbove = (element: HTMLElement | null): void => footer.setState(element, true)

export function useToastLift(root: RefObject<HTMLElement | null>): void {
  const isCovered = useCenterCovered()
  useEffect(() => {
    const composer = root.current
    // Below another page it needs no room.
    if (!composer || (isCovered && composer.closest('[inert]'))) return
    const { style } = document.documentElement
    let own: string | null = null

    /** Another composer may have set its own meanwhile. */
    function giveBack() {
      if (own !== null && style.getPropertyValue(VARIABLE) === own) style.removeProperty(VARIABLE)
      own = null
    }

    const measure = () => {
      const { top, bottom, height } = composer.getBoundingClientRect()
      if (height === 0 || innerHeight - bottom > NEAR_PX) return giveBack()
      const above = footer.getState()?.getBoundingClientRect()
      const edge = above?.height ? above.top : top
      own = `${Math.ceil(innerHeight - Math.max(edge - GAP_PX, ROOM_PX))}px`
      if (style.getPropertyValue(VARIABLE) !== own) style.setProperty(VARIABLE, own)
    }

    // What stands around the composer moves it without changing its size.
    const sizes = new ResizeObserver(measure)
    const observe = () => {
      sizes.disconnect()
      for (const part of [composer, composer.parentElement, footer.getState()]) if (part) sizes.observe(part)
    }
    observe()
    const stopFollowing = footer.subscribe(observe)
    addEventListener('resize', measure)
    return () => {
      stopFollowing()
      sizes.disconnect()
      removeEventListener('resize', measure)
      giveBack()
    }
  }, [root, isCovered])
}
