/** How high a toast is by its content, whatever height the stack gives it. */
import type { Cleanup } from '#renderer/kit/core/types.ts'

const px = (text: string) => Number.parseFloat(text) || 0

const surroundings = (style: CSSStyleDeclaration) =>
  px(style.paddingTop) + px(style.paddingBottom) + px(style.borderTopWidth) + px(style.borderBottomWidth)

export function measureNaturalHeight(el: HTMLElement): number {
  const { style } = el
  const [before, priority] = [style.getPropertyValue('height'), style.getPropertyPriority('height')]
  const computed = getComputedStyle(el)
  style.setProperty('height', 'auto', 'important')
  const height = px(computed.height) + (computed.boxSizing === 'border-box' ? 0 : surroundings(computed))
  if (before) style.setProperty('height', before, priority)
  else style.removeProperty('height')
  // Read once more, or a transition would begin at the measured height.
  void computed.height
  return height
}

const heightTransitions = (el: HTMLElement) =>
  el.getAnimations().filter((each) => each instanceof CSSTransition && each.transitionProperty === 'height')

/** Tells the height now, and whenever the content may have changed it. */
export function trackNaturalHeight(
  el: HTMLElement,
  isLeaving: () => boolean,
  onHeight: (height: number) => void,
): Cleanup {
  let there = true
  let waiting = false

  function measure() {
    if (!there || waiting || !el.isConnected || isLeaving()) return
    const running = heightTransitions(el)
    if (!running.length) {
      onHeight(measureNaturalHeight(el))
      return
    }
    waiting = true
    Promise.allSettled(running.map(({ finished }) => finished)).then(() => {
      waiting = false
      measure()
    })
  }

  /** Its own height is the stack's doing; its width and its edges are not. */
  const frame = () => `${el.clientWidth} ${surroundings(getComputedStyle(el))}`
  let seen = frame()
  const sizes = new ResizeObserver((entries) => {
    const now = frame()
    if (now === seen && entries.every(({ target }) => target === el)) return
    seen = now
    measure()
  })
  const observeSizes = () => {
    sizes.disconnect()
    for (const each of [el, ...el.children]) sizes.observe(each)
  }
  const contents = new MutationObserver((records) => {
    const changes = records.filter(({ type, target }) => type !== 'attributes' || target === el)
    if (!changes.length) return
    if (changes.some(({ type }) => type === 'childList')) observeSizes()
    measure()
  })
  contents.observe(el, { subtree: true, childList: true, characterData: true, attributeFilter: ['class'] })
  observeSizes()
  measure()
  return () => {
    there = false
    sizes.disconnect()
    contents.disconnect()
  }
}
