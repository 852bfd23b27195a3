/** Which conversations need the person most. */
import type { VuzezStateName } from './types.ts'

const ranks: Record<VuzezStateName, number> = {
  needs_you: 0,
  blocked: 1,
  ready: 2,
  running: 3,
  stopping: 4,
  stopped: 5,
  reconnecting: 6,
  offline: 6,
  resting: 7,
}

/** The lower, the sooner. */
export const attentionRank = (state: VuzezStateName): number => ranks[state]

/** Rows of the same urgency keep their order. */
export const sortByAttention = <Row>(rows: readonly Row[], stateOf: (row: Row) => VuzezStateName): Row[] =>
  rows.toSorted((a, b) => attentionRank(stateOf(a)) - attentionRank(stateOf(b)))
