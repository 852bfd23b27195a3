/** Where the floating window stands: always whole on a screen, and at its resting place again after it has grown. */
import type { Displays, Rectangle } from '#desktop/shell.ts'

export interface Place {
  x: number
  y: number
}

export const floatingWidth = 296
export const restingHeight = (system: NodeJS.Platform) => (system === 'linux' ? 72 : 90)

const margin = 24
const half = floatingWidth / 2

/** A value that has no room at all stands at the start. */
const between = (value: number, start: number, end: number) => Math.round(Math.max(start, Math.min(value, end)))

const into = ({ x, y }: Place, height: number, area: Rectangle): Place => ({
  x: between(x, area.x, area.x + area.width - floatingWidth),
  y: between(y, area.y, area.y + area.height - height),
})

/** The nearest place to the wished one at which all of the window can be seen. */
export const clampPlace = (place: Place, height: number, displays: Pick<Displays, 'nearest'>): Place =>
  into(place, height, displays.nearest({ x: place.x + half, y: place.y + height / 2 }).workArea)

/** Where it opens: at the place where the person left it, or in the corner when that is on no screen any more. */
export function firstPlace(saved: Place | null, height: number, displays: Pick<Displays, 'all' | 'nearest'>): Place {
  const all = displays.all()
  const isOn = ({ workArea: area }: { workArea: Rectangle }, { x, y }: Place) =>
    x >= area.x - half && x <= area.x + area.width - half && y >= area.y && y <= area.y + area.height - height
  if (saved && all.some((display) => isOn(display, saved))) return clampPlace(saved, height, displays)
  const { workArea } = all.find(({ primary }) => primary) ?? all[0]!
  return into(
    { x: workArea.x + workArea.width - floatingWidth - margin, y: workArea.y + workArea.height - height - margin },
    height,
    workArea,
  )
}

/** Its top at another height: it grows downwards, and upwards where there is no room. */
export function topFor(height: number, { x, y }: Place, resting: number, displays: Pick<Displays, 'nearest'>): number {
  const { workArea } = displays.nearest({ x: x + half, y: y + resting / 2 })
  return between(y, workArea.y, workArea.y + workArea.height - height)
}
