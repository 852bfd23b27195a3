/** The heights at which a sheet rests. Extents are in px: how far it reaches out from the lower edge of the window. */

/** Up to 1 a part of the window, above it px; "content" is as high as what it holds; or a text in rem, % or px. */
export type SnapValue = number | string

export interface SnapPoint {
  id: string
  value: SnapValue
  extent: number
  /** Of all values that come to this height. */
  ids: readonly string[]
}

export interface SheetRoom {
  /** The height of the window. */
  container: number
  /** The height of the sheet. */
  size: number
  rem: number
}

/** Closer together, two heights are one. */
const SAME = 1

function extentOf(value: SnapValue, { container, size, rem }: SheetRoom): number {
  if (typeof value === 'number') return value <= 1 ? value * container : value
  if (value === 'content') return size
  const number = Number.parseFloat(value)
  if (value.endsWith('rem')) return number * rem
  if (value.endsWith('%')) return (number / 100) * container
  return value.endsWith('px') ? number : Number.NaN
}

export function resolveSnapPoints(values: readonly SnapValue[], room: SheetRoom): SnapPoint[] {
  const wanted = values
    .map((value, at) => ({ id: String(value), value, at, extent: Math.min(extentOf(value, room), room.size) }))
    .filter(({ extent }) => extent > 0)
    .sort((a, b) => a.extent - b.extent || a.at - b.at)

  const points: (SnapPoint & { at: number })[] = []
  for (const { id, value, at, extent } of wanted) {
    const last = points.at(-1)
    if (!last || extent - last.extent >= SAME) {
      points.push({ id, value, at, extent: Math.round(extent * 100) / 100, ids: [id] })
      continue
    }
    const named = at > last.at ? { id, value, at } : {}
    points[points.length - 1] = { ...last, ...named, extent: Math.max(last.extent, extent), ids: [...last.ids, id] }
  }
  if (points.length) return points.map(({ at: _, ...point }) => point)
  return [{ id: 'content', value: 'content', extent: room.size, ids: ['content'] }]
}

export const findSnapPoint = (points: readonly SnapPoint[], value: SnapValue | null | undefined) =>
  points.find(({ ids }) => ids.includes(String(value)))
