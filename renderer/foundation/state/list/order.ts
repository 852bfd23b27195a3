/** The order of the conversations in their list. */
import { parseJson } from '#core/records/open.ts'

export type SessionSort = 'updated' | 'prompt' | 'custom'

export const normalizeSessionSort = (text: string | null): SessionSort =>
  text === 'prompt' || text === 'custom' ? text : 'updated'

/** The most conversations that an order of the person's own remembers. */
const longestOrder = 500

export interface SortFacts {
  updatedAt?: string | null
  /** When the person last wrote. */
  lastPromptAt?: string | null
}

/** Milliseconds since the epoch; 0 for what is no time. */
export const timeOf = (text: string | null | undefined): number => Date.parse(text ?? '') || 0

/** Newest first. In an order of the person's own, what has no place in it yet stands at the top. */
export function sortSessionRows<Row extends { id: string }>(
  rows: readonly Row[],
  sort: SessionSort,
  metaOf: (row: Row) => SortFacts | null | undefined,
  customOrder: readonly string[] = [],
): Row[] {
  const times = new Map(rows.map((row) => [row, timesOf(metaOf(row))]))
  const byTime = (name: 'updated' | 'prompt') => (a: Row, b: Row) => times.get(b)![name] - times.get(a)![name]
  const updated = rows.toSorted(byTime('updated'))
  if (sort === 'updated') return updated
  if (sort === 'prompt') return updated.toSorted(byTime('prompt'))
  const places = new Map(customOrder.map((id, place) => [id, place]))
  return updated.toSorted((a, b) => (places.get(a.id) ?? -1) - (places.get(b.id) ?? -1))
}

function timesOf(facts: SortFacts | null | undefined) {
  const updated = timeOf(facts?.updatedAt)
  return { updated, prompt: timeOf(facts?.lastPromptAt) || updated }
}

export function parseCustomOrder(text: string | null): string[] {
  return distinctTexts(parseJson(text)).slice(0, longestOrder)
}

/** The order after `moved` was dropped beside `target`. What isn't on the screen keeps its place after the others. */
export function moveInCustomOrder(
  order: readonly string[],
  visibleIds: readonly string[],
  moved: string,
  target: string,
  position: 'before' | 'after',
): string[] {
  const visible = new Set(visibleIds)
  const others = [...visibleIds, ...order.filter((id) => !visible.has(id))].filter((id) => id !== moved)
  const at = others.indexOf(target)
  if (moved === target || at < 0) return [...order]
  return others.toSpliced(position === 'before' ? at : at + 1, 0, moved).slice(0, longestOrder)
}

export function splitPinnedRows<Row extends { id: string }>(
  rows: readonly Row[],
  pinnedIds: ReadonlySet<string>,
  isAutoPinned: (row: Row) => boolean,
  autoPin: boolean,
): { pinned: Row[]; rest: Row[] } {
  const pinned = rows.filter((row) => pinnedIds.has(row.id) || (autoPin && isAutoPinned(row)))
  const isPinned = new Set(pinned)
  return { pinned, rest: rows.filter((row) => !isPinned.has(row)) }
}

/** The texts of a list, each once. */
export function distinctTexts(list: unknown): string[] {
  const texts = Array.isArray(list) ? list.filter((entry) => typeof entry === 'string' && entry !== '') : []
  return [...new Set(texts)]
}
