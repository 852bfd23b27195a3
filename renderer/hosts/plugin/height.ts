import { PLUGIN_FRAME_MAX_HEIGHT } from '#core/plugins/messages.ts'

/** Tells how high the frame should be, now and whenever that changes. */
export function watchHeight(least: number, tell: (height: number) => void): void {
  let last = 0
  function measure() {
    const { height } = document.body.getBoundingClientRect()
    const next = Math.min(Math.max(Math.ceil(height), least), PLUGIN_FRAME_MAX_HEIGHT)
    if (next === last) return
    last = next
    tell(next)
  }
  measure()
  new ResizeObserver(measure).observe(document.body)
}
