/** Where a new window stands: where it stood before, as far as the displays of today allow, and not on top of another. */
import type { Rectangle } from '#desktop/shell.ts'

export interface WindowBounds extends Rectangle {
  maximized: boolean
  zoomFactor?: number
}

export type Place = Rectangle & { maximized: boolean }

export const minimumSize = { width: 720, height: 480 }
const usualSize = { width: 1280, height: 820 }
const noDisplay: Rectangle = { x: 0, y: 0, ...usualSize }

/** How much of a window must lie on a display for a person to get hold of it, and how much of its right edge. */
const grip = { across: 100, down: 40, right: 40 }
const step = 28
const close = 16

const between = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most)

export function overlapsWorkArea(window: Rectangle, area: Rectangle) {
  const across = Math.min(window.x + window.width, area.x + area.width) - Math.max(window.x, area.x)
  const down = Math.min(window.y + window.height, area.y + area.height) - Math.max(window.y, area.y)
  return across >= grip.across && down >= grip.down
}

/** `source` is where a window stood, `areas` the work areas of all displays. */
export function fitWindowBounds(source: WindowBounds | null, areas: readonly Rectangle[]): Place {
  const maximized = source?.maximized ?? false
  const area = source && areas.find((one) => overlapsWorkArea(source, one))
  if (!source || !area) {
    const first = areas[0] ?? noDisplay
    return {
      x: first.x + Math.max(0, Math.round((first.width - usualSize.width) / 2)),
      y: first.y + Math.max(0, Math.round((first.height - usualSize.height) / 2)),
      width: Math.min(usualSize.width, first.width),
      height: Math.min(usualSize.height, first.height),
      maximized,
    }
  }
  const width = Math.round(Math.min(Math.max(source.width, minimumSize.width), area.width))
  const height = Math.round(Math.min(Math.max(source.height, minimumSize.height), area.height))
  return {
    x: Math.round(between(source.x, area.x + grip.right - width, area.x + area.width - grip.across)),
    y: Math.round(between(source.y, area.y, area.y + area.height - grip.down)),
    width,
    height,
    maximized,
  }
}

/** Moves a window that would cover another one exactly, so that both are seen. */
export function cascadeWindowBounds(place: Place, others: readonly Rectangle[], areas: readonly Rectangle[]): Place {
  if (others.length === 0 || place.maximized) return place
  const area = areas.find((one) => overlapsWorkArea(place, one)) ?? areas[0] ?? noDisplay
  let { x, y } = place
  const covers = (other: Rectangle) => Math.abs(other.x - x) <= close && Math.abs(other.y - y) <= close
  for (let steps = 0; steps < 12 && others.some(covers); steps++) {
    x += step
    y += step
    if (x + place.width > area.x + area.width) x = area.x + step
    if (y + place.height > area.y + area.height) y = area.y + step
  }
  return { ...place, x: Math.round(x), y: Math.round(y) }
}

/** The size of a page's text, as a window may begin with it. */
export function clampZoom(factor: unknown) {
  if (typeof factor !== 'number' || !Number.isFinite(factor)) return 1
  return Math.round(between(factor, 0.5, 4) * 100) / 100
}
