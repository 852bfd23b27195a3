/** The mark inside a check box or radio, which arrives and leaves when one changes it, not when it is first drawn. */
import { startEnterTransition, startExitTransition } from '#renderer/kit/core/focus/transitions.ts'
import { checkedStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import type { Checked } from './checkable.ts'

interface Indicated {
  checked(): Checked
  /** Whether somebody has changed it since it is there. */
  isChanged(): boolean
  /** Whether the mark stays for its way out. */
  leaves(): boolean
  finishExit(): void
  subscribe(listener: () => void): Cleanup
}

export function bindIndicator(
  el: HTMLElement,
  { checked, isChanged, leaves, finishExit, subscribe }: Indicated,
): Cleanup {
  const isShown = () => checked() !== false
  let shown = isShown()
  let stopTransition: Cleanup | undefined = shown && isChanged() ? startEnterTransition(el) : undefined

  const stop = subscribe(() => {
    for (const [name, value] of Object.entries(checkedStateAttrs(checked()))) el.toggleAttribute(name, value === '')
    if (shown === isShown()) return
    shown = !shown
    stopTransition?.()
    if (shown) stopTransition = startEnterTransition(el)
    else if (leaves()) stopTransition = startExitTransition(el, finishExit)
  })
  return () => {
    stop()
    stopTransition?.()
  }
}
