/** Places in the record of a shared conversation: numbers, or texts whose order only the platform knows for sure. */
import type { ConversationCursor } from '#renderer/foundation/wire/platform.ts'

const digits = /^\d+$/

/** Below zero when `a` comes first, zero when they are the same place. */
export function compareCursors(a: ConversationCursor, b: ConversationCursor): number {
  if (typeof a === 'number' && typeof b === 'number') return Math.sign(a - b)
  const [one, other] = [`${a}`, `${b}`]
  if (digits.test(one) && digits.test(other)) return order(BigInt(one), BigInt(other))
  return order(one.length, other.length) || order(one, other)
}

const order = <Value>(a: Value, b: Value) => (a < b ? -1 : a > b ? 1 : 0)

const isStart = (cursor: ConversationCursor | null) => cursor === null || cursor === 0 || cursor === '0'

/** Whether something that names its predecessor comes right after where we are. */
export function previousCursorMatches(previous: ConversationCursor | null, current: ConversationCursor | null) {
  if (isStart(previous) || isStart(current)) return isStart(previous) && isStart(current)
  return compareCursors(previous!, current!) === 0
}
