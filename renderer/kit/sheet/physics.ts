/** How a sheet feels in the hand. Extents in px, times in ms, speeds in px a ms; a positive speed opens it further. */

export const PHYSICS = {
  /** The period of the spring, in seconds. */
  response: 0.34,
  damping: 1,
  /** After a fling, it goes a little too far and comes back. */
  flingDamping: 0.88,
  /** How much of its speed a fling keeps in each ms. */
  projectionRate: 0.99,
  /** Slower, a release goes to what is nearest. */
  flingSpeed: 0.5,
  touchSlop: 8,
  mouseSlop: 4,
} as const

// The rubber band ------------------------------------------------------------------------------------------------------

/** How it starts to give, and how far it gives at most. */
const STRETCH = 1.9
const REACH = 24

/** What is seen of a pull beyond the end. */
const banded = (pull: number) => (pull <= 0 ? 0 : (1 - 1 / ((pull * STRETCH) / REACH + 1)) * REACH)
const unbanded = (seen: number) =>
  seen <= 0 ? 0 : ((1 / (1 - Math.min(seen / REACH, 0.999999)) - 1) * REACH) / STRETCH
const slope = (pull: number) => (pull <= 0 ? 1 : STRETCH / ((pull * STRETCH) / REACH + 1) ** 2)

export interface Bounds {
  smallest: number
  largest: number
  dismissible: boolean
}

/** Where a sheet is drawn that the finger has taken to `raw`. */
export function drawnExtent(raw: number, { smallest, largest, dismissible }: Bounds): number {
  if (raw > largest) return largest + banded(raw - largest)
  if (dismissible) return Math.max(0, raw)
  return raw < smallest ? smallest - banded(smallest - raw) : raw
}

/** Where the finger has to be for a sheet to be drawn there. */
export function rawExtent(drawn: number, { smallest, largest, dismissible }: Bounds): number {
  if (drawn > largest) return largest + unbanded(drawn - largest)
  return !dismissible && drawn < smallest ? smallest - unbanded(smallest - drawn) : drawn
}

/** How much of the finger's speed the sheet has. */
export function bandFactor(drawn: number, { smallest, largest, dismissible }: Bounds): number {
  if (drawn > largest) return slope(unbanded(drawn - largest))
  return !dismissible && drawn < smallest ? slope(unbanded(smallest - drawn)) : 1
}

// Where it goes when the hand lets go ------------------------------------------------------------------------------------

export function nearestIndex(candidates: readonly number[], extent: number): number {
  const distances = candidates.map((each) => Math.abs(each - extent))
  return distances.indexOf(Math.min(...distances))
}

/** A fling goes where it would come to rest, and at least one step on. */
export function chooseSnapIndex(candidates: readonly number[], extent: number, speed: number): number {
  if (Math.abs(speed) < PHYSICS.flingSpeed) return nearestIndex(candidates, extent)
  const { projectionRate: rate } = PHYSICS
  const chosen = nearestIndex(candidates, extent + (speed * rate) / (1 - rate))
  const isBeyond = (each: number) => (speed > 0 ? each > extent + 0.5 : each < extent - 0.5)
  if (isBeyond(candidates[chosen]!)) return chosen
  const next = speed > 0 ? candidates.findIndex(isBeyond) : candidates.findLastIndex(isBeyond)
  return next < 0 ? chosen : next
}
