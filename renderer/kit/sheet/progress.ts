/**
 * What follows a sheet: the page behind it grows dark, and style sheets can read how far it is.
 *
 *     --drawer-progress   0 to 1: closed to its largest height
 *     --drawer-dim        0 to 1: closed to its smallest height
 *     --drawer-expand     0 to 1: between its two largest heights
 *     --drawer-stack      on the sheets beneath: how many lie on it, with the part of the one that comes or goes
 *
 * Under a finger they are written once a frame; on a way that is known ahead the browser plays them.
 */
import type { SheetMotion } from './driver.ts'
import { easingAlong } from './settling.ts'

export interface SheetValues {
  progress: number
  dim: number
  expand: number
}

const PROPERTIES = ['--drawer-progress', '--drawer-dim', '--drawer-expand', '--drawer-stack']

const share = (value: number, from: number, to: number) => {
  if (to <= from) return value >= to && value > 0 ? 1 : 0
  return Math.round(Math.min(1, Math.max(0, (value - from) / (to - from))) * 10_000) / 10_000
}

export const sheetValues = (extent: number, extents: readonly number[]): SheetValues => ({
  progress: share(extent, 0, extents.at(-1) ?? 0),
  dim: share(extent, 0, extents[0] ?? 0),
  expand: share(extent, extents.at(-2) ?? 0, extents.at(-1) ?? 0),
})

/** As numbers they can be animated. */
export function registerSheetProperties(): void {
  for (const name of PROPERTIES) {
    try {
      CSS.registerProperty({ name, syntax: '<number>', inherits: false, initialValue: '0' })
    } catch {
      // It is registered already.
    }
  }
}

/** From `from` to one more. */
interface Follower {
  el: HTMLElement
  property: string
  by: keyof SheetValues
  from: number
}

interface ProgressNeeds {
  sheet: HTMLElement
  host: HTMLElement
  /** Without one, the browser's own backdrop of the host grows dark. */
  backdrop(): HTMLElement | null
  /** The sheets beneath, the nearest first. */
  beneath: readonly HTMLElement[]
  extents(): readonly number[]
}

export interface SheetProgress {
  /** The sheet is held or rests here. */
  write(extent: number): void
  play(motion: SheetMotion): void
  /** The way that is played begins only now. */
  sync(startTime: number): void
  destroy(): void
}

const FRAME_MS = 1000 / 60
const TIMELINE_STEPS = 61

export function createSheetProgress({ sheet, host, backdrop, beneath, extents }: ProgressNeeds): SheetProgress {
  let running: Animation[] = []
  /** Held at the moment that is as dark as the page must be. */
  let shade: Animation | null = null
  const written = new Map<HTMLElement, Set<string>>()

  const followers = (): Follower[] => {
    const behind = backdrop()
    return [
      ...(behind ? [{ el: behind, property: 'opacity', by: 'dim', from: 0 } as const] : []),
      { el: sheet, property: '--drawer-progress', by: 'progress', from: 0 },
      { el: sheet, property: '--drawer-dim', by: 'dim', from: 0 },
      { el: sheet, property: '--drawer-expand', by: 'expand', from: 0 },
      ...beneath.map((el, from) => ({ el, property: '--drawer-stack', by: 'progress', from }) as const),
    ]
  }

  function stop() {
    for (const animation of running.splice(0)) animation.cancel()
  }

  function set(extent: number) {
    const values = sheetValues(extent, extents())
    for (const { el, property, by, from } of followers()) {
      el.style.setProperty(property, String(from + values[by]))
      written.set(el, (written.get(el) ?? new Set()).add(property))
    }
    if (backdrop()) return
    shade ??= host.animate({ opacity: [0, 1] }, { duration: 1000, fill: 'both', pseudoElement: '::backdrop' })
    shade.pause()
    shade.currentTime = values.dim * 1000
  }

  return {
    write(extent) {
      stop()
      set(extent)
    },
    play(motion) {
      stop()
      const isSettling = motion.type === 'settle'
      const steps = isSettling ? Math.max(2, Math.ceil(motion.duration / FRAME_MS) + 1) : TIMELINE_STEPS
      const points = extents()
      const easing = (by: keyof SheetValues) =>
        easingAlong(steps, (at) => sheetValues(motion.extentAt(isSettling ? at * motion.duration : at), points)[by])
      const easings = { progress: easing('progress'), dim: easing('dim'), expand: easing('expand') }
      const timing = (by: keyof SheetValues): KeyframeAnimationOptions => ({
        easing: easings[by],
        fill: 'both',
        ...(isSettling ? { duration: Math.max(1, motion.duration) } : { timeline: motion.timeline }),
      })
      if (isSettling) set(motion.extentAt(motion.duration))
      running = followers().map(({ el, property, by, from }) =>
        el.animate({ [property]: [String(from), String(from + 1)] }, timing(by)),
      )
      if (!backdrop())
        running.push(host.animate({ opacity: [0, 1] }, { ...timing('dim'), pseudoElement: '::backdrop' }))
      if (!isSettling) return
      for (const animation of running) animation.startTime = motion.startTime
      const mine = running
      // What has been written beneath them stays.
      running[0]!.finished.then(
        () => running === mine && stop(),
        () => {},
      )
    },
    sync(startTime) {
      for (const animation of running) animation.startTime = startTime
    },
    destroy() {
      stop()
      shade?.cancel()
      for (const [el, properties] of written) {
        const depth = beneath.indexOf(el)
        // On the sheets beneath, those that lie between still count.
        if (depth > 0) el.style.setProperty('--drawer-stack', String(depth))
        else for (const property of properties) el.style.removeProperty(property)
      }
    },
  }
}
