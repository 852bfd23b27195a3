/** Toasts appear where one types. A composer at the foot of the window lifts them above itself. */
import { type RefObject, useEffect } from 'react'

const VARIABLE = '--toast-bottom'
/** Farther from the window's foot than this, toasts have room below the composer. */
const NEAR_PX = 148
const GAP_PX = 12

export function useToastLift(root: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const composer = root.current
    if (!composer) return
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
      own = `${Math.ceil(innerHeight - top + GAP_PX)}px`
      if (style.getPropertyValue(VARIABLE) !== own) style.setProperty(VARIABLE, own)
    }

    // What stands around the composer moves it without changing its size.
    const sizes = new ResizeObserver(measure)
    sizes.observe(composer)
    if (composer.parentElement) sizes.observe(composer.parentElement)
    addEventListener('resize', measure)
    return () => {
      sizes.disconnect()
      removeEventListener('resize', measure)
      giveBack()
    }
  }, [root])
}
