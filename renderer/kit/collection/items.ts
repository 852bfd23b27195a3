/** The rows of a list, given as data. */
import type { Loose } from '#renderer/kit/core/types.ts'

export interface CollectionRecord {
  value: Loose
  label: string
  /** Words by which the row is found as by its label. */
  keywords?: readonly string[]
  disabled?: boolean
  shortcut?: string
  /** The rows of a page that this row opens. */
  items?: readonly CollectionItem[]
  type?: undefined
}

/** Groups hold rows, never groups. */
export interface CollectionGroup {
  type: 'group'
  label?: string
  items: readonly (string | CollectionRecord)[]
}

export interface CollectionSeparator {
  type: 'separator'
}

/** A text is a row whose value and label it is. */
export type CollectionItem = string | CollectionRecord | CollectionGroup | CollectionSeparator

/** A row as the engine knows it, whether it was given as data or rendered by the page. */
export interface CollectionEntry {
  readonly key: string
  readonly value: Loose
  readonly label: string
  readonly keywords?: readonly string[]
  readonly disabled: boolean
  readonly group?: string
}

export type ItemToValue = (value: Loose) => string

/** The text by which a value is compared, chosen, and sent with forms. */
export function itemKeyOf(value: Loose, itemToValue?: ItemToValue): string {
  if (value === undefined || value === null) return ''
  if (itemToValue) return itemToValue(value)
  if (typeof value === 'string') return value
  const inner = typeof value === 'object' ? (value.value ?? value.id ?? value) : value
  return String(typeof inner === 'object' ? value : inner)
}

export function normalizeCollectionItem(item: string): CollectionRecord
export function normalizeCollectionItem<Item extends CollectionItem>(item: Item): Exclude<Item, string>
export function normalizeCollectionItem(item: CollectionItem) {
  return typeof item === 'string' ? { value: item, label: item } : item
}

/** The rows of one level, those of groups among them. */
export function* walkCollection(items: readonly CollectionItem[]): Generator<CollectionRecord> {
  for (const item of items) {
    const each = normalizeCollectionItem(item)
    if (each.type === 'group') for (const member of each.items) yield normalizeCollectionItem(member)
    else if (each.type !== 'separator') yield each
  }
}

export function flattenCollection(
  items: readonly CollectionItem[],
  toKey: (value: Loose) => string,
): readonly CollectionEntry[] {
  const entryOf = (item: string | CollectionRecord, group?: string): CollectionEntry => {
    const { value, label, keywords, disabled = false } = normalizeCollectionItem(item)
    return { key: toKey(value), value, label, keywords, disabled, group }
  }
  return items.flatMap((item, at) => {
    if (typeof item === 'string' || item.type === undefined) return entryOf(item)
    return item.type === 'group' ? item.items.map((member) => entryOf(member, `group-${at}`)) : []
  })
}

const isValue = (item: CollectionRecord, value: Loose) =>
  item.value === value || (typeof value === 'string' && itemKeyOf(item.value) === value)

/** The rows of a page, by the values of the rows that lead to it. */
export function itemsAtPath(
  items: readonly CollectionItem[] | undefined,
  path: readonly string[],
): readonly CollectionItem[] | undefined {
  let level = items
  for (const value of path) level = level && [...walkCollection(level)].findLast((item) => isValue(item, value))?.items
  return level
}

/** Every row, each before the rows of its page. */
function* walkDeep(items: readonly CollectionItem[]): Generator<CollectionRecord> {
  for (const item of walkCollection(items)) {
    yield item
    if (item.items) yield* walkDeep(item.items)
  }
}

export function findCollectionItem(items: readonly CollectionItem[], value: Loose): CollectionRecord | undefined {
  for (const item of walkDeep(items)) if (isValue(item, value)) return item
  return undefined
}

export const collectShortcuts = (items: readonly CollectionItem[]): { value: Loose; shortcut: string }[] =>
  [...walkDeep(items)].flatMap(({ value, shortcut, disabled }) => (shortcut && !disabled ? { value, shortcut } : []))
