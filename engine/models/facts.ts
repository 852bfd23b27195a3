/** What is known of a model: what its provider tells, then what was published, then what its maker documents. */
import { effortsOf } from './efforts.ts'
import type { ListedModel } from './lists.ts'
import type { Published } from './published.ts'
import type { Format, ModelFacts, Price } from './route.ts'

/** As the list of its provider is kept. */
export interface KnownModel extends ListedModel {
  published?: Published
}

export interface DatedFacts extends ModelFacts {
  /** When the model came out, as YYYY-MM-DD. */
  date?: string
  /** How much fits is known from the packaged list alone. */
  contextBundled?: true
}

export function factsOf(of: { format: Format; own: boolean }, model: KnownModel): DatedFacts {
  const { published = {}, readsImages, callsTools, outputTokens, date } = model
  const name = model.name && model.name !== model.id ? model.name : published.name
  const contextTokens = model.contextTokens ?? published.contextTokens
  const price = priceOf(of, model)
  return {
    efforts: model.efforts ?? effortsOf(of.format, model.id),
    ...(name && { name }),
    ...(contextTokens && { contextTokens }),
    ...(contextTokens && !model.contextTokens && { contextBundled: true as const }),
    ...(outputTokens && { outputTokens }),
    ...(readsImages !== undefined && { readsImages }),
    ...(callsTools !== undefined && { callsTools }),
    ...(date && { date }),
    ...(price && { price }),
  }
}

function priceOf({ own }: { own: boolean }, { price, published }: KnownModel): Price | null {
  if (own) return { input: 0, output: 0, source: 'settings' }
  if (price) return { ...price, source: 'provider' }
  return published?.price ? { ...published.price, source: 'bundled' } : null
}

const byNumber = new Intl.Collator('en', { numeric: true })

/** The model for a person who chooses none. A provider with only one leaves no choice. */
export function recommendedOf(models: readonly ListedModel[], recommended: RegExp | undefined): string | null {
  const fitting = models.filter(({ id }) => recommended?.test(id))
  const newestFirst = fitting.toSorted(
    (a, b) => (b.date ?? '').localeCompare(a.date ?? '') || byNumber.compare(b.id, a.id),
  )
  return newestFirst[0]?.id ?? (models.length === 1 ? models[0]!.id : null)
}
