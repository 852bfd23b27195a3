/** In which order models and their providers are listed. */
import { aggregatorModelOrder, providerOrder } from '#renderer/foundation/models/order.ts'
import type { CatalogModel, CatalogProvider } from '#renderer/foundation/models/records.ts'
import { isDefaultModelUsable } from '#renderer/foundation/models/usable.ts'

type Compare<Item> = (a: Item, b: Item) => number

/** Those for which it holds come first. */
const first =
  <Item>(holds: (item: Item) => boolean): Compare<Item> =>
  (a, b) =>
    Number(holds(b)) - Number(holds(a))

/** `active`: the key of the provider that is in use. */
export const compareProviders =
  (active: string | null): Compare<CatalogProvider> =>
  (a, b) =>
    first<CatalogProvider>(({ key }) => key === active)(a, b) ||
    providerOrder(a.kind) - providerOrder(b.kind) ||
    a.name.localeCompare(b.name)

/** The newest first; what has no date comes last, by numbers in its id. */
export function compareModelDates(a: CatalogModel, b: CatalogModel): number {
  if (a.date !== b.date) return (a.date ?? '') > (b.date ?? '') ? -1 : 1
  return a.id.localeCompare(b.id, undefined, { numeric: true }) || a.order - b.order
}

/** Models of one provider: its default, then what is known to work well. */
export const compareCatalogModels: Compare<CatalogModel> = (a, b) =>
  first(isDefaultModelUsable)(a, b) ||
  aggregatorModelOrder(a.provider.kind, a.id) - aggregatorModelOrder(b.provider.kind, b.id) ||
  compareModelDates(a, b)
