/** What a model can and costs, in one line. */
import { getLocale, translate } from '#renderer/foundation/texts/texts.ts'

export interface ModelPrice {
  currency: string
  /** For a million tokens. */
  input?: number | null
  output?: number | null
}

export interface ModelDetails {
  /** In tokens. */
  context: number | null
  price: ModelPrice | null
  images: boolean
  tools: boolean
  /** The day of its last update: "YYYY-MM-DD". */
  snapshot?: string | null
}

export function modelDetailsText({ context, price, images, tools, snapshot }: ModelDetails): string {
  const compact = new Intl.NumberFormat(getLocale(), { notation: 'compact', maximumFractionDigits: 1 })
  const day = new Date(`${snapshot}T00:00:00Z`)
  const parts = [
    context !== null && compact.format(context),
    priceText(price),
    images && translate('model.details_images'),
    tools && translate('model.details_tools'),
    !Number.isNaN(day.getTime()) && translate('model.details_updated', { date: dayText(day) }),
  ]
  return parts.filter(Boolean).join(' · ')
}

function dayText(day: Date): string {
  const isThisYear = day.getUTCFullYear() === new Date().getUTCFullYear()
  return new Intl.DateTimeFormat(getLocale(), {
    month: 'short',
    day: 'numeric',
    ...(!isThisYear && { year: 'numeric' }),
    timeZone: 'UTC',
  }).format(day)
}

export function priceText(price: ModelPrice | null | undefined): string {
  if (!price) return ''
  const { currency, input, output } = price
  if (input === 0 && output === 0) return translate('models.price_free')
  const isDollar = currency === 'USD'
  const amount = (value: number) => `${isDollar ? '$' : ''}${Number(value.toFixed(2))}`
  const unit = isDollar ? '' : ` ${currency}`
  const [given, made] = [input ?? null, output ?? null]
  if (given !== null && made !== null) return `${amount(given)}/${amount(made)}${unit}`
  if (made !== null) return `${amount(made)}${unit} out`
  return given === null ? '' : `${amount(given)}${unit} in`
}

/** Of a model as the Engine lists it, what is read here. */
export interface ModelRow {
  facts?: {
    effective_context?: { tokens?: number | null; source?: string | null } | null
    pricing?: {
      currency?: string | null
      input_per_million?: number | null
      output_per_million?: number | null
    } | null
    capabilities?: { native_tool_calls?: string | null } | null
  } | null
  image_input?: string | null
}

export function modelDetailsFromFacts({ facts, image_input: images }: ModelRow): string {
  const context = facts?.effective_context
  const tokens = context && context.source !== 'fallback' ? (context.tokens ?? 0) : 0
  const { currency, input_per_million: input, output_per_million: output } = facts?.pricing ?? {}
  const hasPrice = currency && (typeof input === 'number' || typeof output === 'number')
  return modelDetailsText({
    context: tokens > 0 ? tokens : null,
    price: hasPrice ? { currency, input, output } : null,
    images: images === 'supported',
    tools: facts?.capabilities?.native_tool_calls === 'supported',
  })
}

/** Google answers for some models with others, and tells nobody but its customers. */
export function googleRouteNote(model: { id: string; provider: { kind: string; routeId: string | null } }): string {
  const { kind, routeId } = model.provider
  if (kind !== 'google' || (routeId !== null && routeId !== 'google')) return ''
  switch (model.id) {
    case 'gemini-2.5-pro':
      return translate('model.google_routes_to', { model: 'gemini-3.8-flash' })
    case 'gemini-2.5-flash':
      return translate('model.google_routes_to', { model: 'gemini-3.5-flash-lite' })
    case 'gemini-4-argon':
      return translate('model.google_argon_schedule')
    default:
      return ''
  }
}
