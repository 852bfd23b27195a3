/** Cells are made anew with each build; those that show the same as before give way to the ones that are drawn already. */
import { sameItems } from '#renderer/foundation/thread/identity.ts'
import type { CellOf, TranscriptCell } from './kinds.ts'

/**
 * Two maps are the same when they have the same size and each key of `a` leads to the identical
 * value in `b`; the order of entries doesn't count. Two missing maps are equal, a missing one and
 * an empty one are not.
 */
export function sameMap<Key, Value>(a: ReadonlyMap<Key, Value> | undefined, b: ReadonlyMap<Key, Value> | undefined) {
  if (a === b) return true
  if (!a || !b || a.size !== b.size) return false
  // Without `has`, a key that holds undefined in `a` would pass for one that `b` lacks.
  for (const [key, value] of a) if (!b.has(key) || b.get(key) !== value) return false
  return true
}

const sameRow = (a: { row: object }, b: { row: object }) => a.row === b.row

const sameFields =
  <Field extends string>(...fields: Field[]) =>
  (a: Record<Field, unknown>, b: Record<Field, unknown>) =>
    fields.every((field) => a[field] === b[field])

const sameNotice = sameFields('tone', 'text', 'time')

/**
 * Being typed by kind, it doesn't compile until a new kind has its entry. What a comparison leaves
 * out goes unseen: if only such a field changes, `reuseCells` keeps the old cell with the old
 * value.
 */
const showTheSame: { [Kind in TranscriptCell['kind']]: (a: CellOf<Kind>, b: CellOf<Kind>) => boolean } = {
  person: sameRow,
  thinking: sameRow,
  approval: sameRow,
  dispatch: sameRow,
  agent_message: sameRow,
  reply: sameFields('row', 'thought'),
  tools: (a, b) => a.routine === b.routine && sameItems(a.rows, b.rows) && sameMap(a.decisions, b.decisions),
  work: sameFields('turnId', 'durationMs', 'steps', 'blocked', 'failed', 'open', 'labels'),
  notice: (a, b) => sameNotice(a.row, b.row),
  retry: (a, b) => a.gaveUp === b.gaveUp && a.at === b.at && sameItems(a.lines, b.lines),
  provider: sameFields('trouble', 'detail'),
  agents_left: sameFields('count'),
  question: sameFields('anchor', 'at', 'ask'),
  stopped: sameFields('time', 'mine'),
  day: sameFields('text'),
}

/**
 * Cells of equal kind go to the comparison for that kind. TypeScript can't tie the two together,
 * hence `never`.
 */
export const sameCell = (a: TranscriptCell, b: TranscriptCell): boolean =>
  a === b || (a.kind === b.kind && a.id === b.id && showTheSame[a.kind](a as never, b as never))

/** `next` with the cells of `previous` that still hold; `previous` itself if that is all of them. */
export function reuseCells(
  previous: readonly TranscriptCell[],
  next: readonly TranscriptCell[],
): readonly TranscriptCell[] {
  if (!previous.length || !next.length) return next
  // Built at the first cell that has moved, so a list that only grows at its end pays for it once
  // and an unmoved one not at all.
  let byId: Map<string, TranscriptCell> | undefined
  const cells = next.map((cell, at) => {
    // Most stand where they stood.
    let before = previous[at]
    if (before?.id !== cell.id) {
      byId ??= new Map(previous.map((one) => [one.id, one]))
      before = byId.get(cell.id)
    }
    return before && sameCell(before, cell) ? before : cell
  })
  // If a cell was dropped from the end, all others are reused but the lengths differ, so the new
  // array is returned.
  return sameItems(previous, cells) ? previous : cells
}
