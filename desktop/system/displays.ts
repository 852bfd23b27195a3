import type { Display } from '#desktop/shell.ts'

/** The display on which a point lies, or the one that it is nearest to. */
export function nearestDisplay(displays: readonly Display[], point: { x: number; y: number }): Display {
  const beside = (at: number, start: number, length: number) => Math.max(start - at, 0, at - (start + length - 1))
  const distance = ({ bounds }: Display) =>
    Math.hypot(beside(point.x, bounds.x, bounds.width), beside(point.y, bounds.y, bounds.height))
  return displays.reduce((best, display) => (distance(display) < distance(best) ? display : best))
}
