import type { ChangeDetails } from '#renderer/kit/core/types.ts'
import type { Announcement } from '#renderer/kit/collection/announceResults.ts'
import type { ItemMeta, Listing } from '#renderer/kit/collection/rows.ts'
import type { CollectionItem } from '#renderer/kit/collection/items.ts'
import type { CollectionFilter } from '#renderer/kit/collection/matching.ts'

type Change<Value> = (value: Value, details: ChangeDetails) => void

export interface CommandOptions {
  /** The key of the highlighted row. */
  value?: string
  defaultValue?: string
  onValueChange?: Change<string | null>
  query?: string
  defaultQuery?: string
  onQueryChange?: Change<string>
  /** The pages that are open, one from the other. */
  pages?: readonly string[]
  defaultPages?: readonly string[]
  onPagesChange?: Change<readonly string[]>
  /** Runs a row that opens no page. Until its promise is settled, the row is busy. */
  onAction?(key: string, details: { event?: Event | null }): unknown
  pendingAnnouncement?: string
  items?: readonly CollectionItem[]
  /** Suggestions, as long as nothing is typed. */
  emptyItems?: readonly CollectionItem[]
  filter?: CollectionFilter
  /** False: nothing is highlighted before the person does it. */
  autoHighlight?: boolean
  loop?: boolean
  status?: string
  onLoadMore?(): void
  announcement?: Announcement
  controller?: object | null
}

export interface CommandState {
  open: true
  value: string | null
  highlighted: string | null
  query: string
  pages: readonly string[]
  /** What was typed on each page before the next one was opened. */
  queries: readonly string[]
  items: readonly CollectionItem[] | undefined
  status: string
  /** Rows whose work isn't done. */
  pending: readonly string[]
  /** The last row whose work has failed. */
  error: { key: string; reason: unknown } | null
  apple: boolean
  mounts: number
  /** Whether the rows have had the time to register. */
  settled: boolean
  groupLabels: readonly string[]
  listing: Listing
}

export interface CommandItemProps extends ItemMeta {
  shortcut?: string
  page?: string
  onSelect?(event: Event): unknown
  /** Rendered from `items`. */
  data?: boolean
}
