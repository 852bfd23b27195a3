import type { LanguageModelV3Usage } from '@ai-sdk/provider'
import type { ModelRoute, Price } from '#engine/models/route.ts'
import type { Usage } from '#engine/records.ts'
import type { Entry } from './entries.ts'

/** What one request has used, as conversations keep it. What the service doesn't count is missing. */
export function usageOf(
  { usage, firstTokenMs, requestMs }: { usage: LanguageModelV3Usage; firstTokenMs: number | null; requestMs: number },
  { facts, own }: Pick<ModelRoute, 'facts' | 'own'>,
): Usage {
  const { inputTokens: input, outputTokens: output } = usage
  const known = input.total !== undefined && output.total !== undefined
  const price = own ? free : facts.price
  return {
    output_tokens: output.total ?? 0,
    ...(input.total !== undefined && { input_tokens: input.total }),
    ...(known && { total_tokens: input.total! + output.total! }),
    ...(output.reasoning && { reasoning_tokens: output.reasoning }),
    ...(input.cacheRead !== undefined && { prompt_cache_hit_tokens: input.cacheRead }),
    ...(input.noCache !== undefined && { prompt_cache_miss_tokens: input.noCache }),
    ...(input.cacheWrite && { prompt_cache_write_tokens: input.cacheWrite }),
    ...(firstTokenMs !== null && { first_token_ms: firstTokenMs }),
    request_ms: requestMs,
    cost: price && (known || own) ? { usd: costOf(usage, price), usd_priced: true } : { usd: 0, usd_priced: false },
  }
}

/**
 * A guess for an answer that was left before its end, where services count. What was asked before is in their memory, and
 * `beginning` is what comes before all entries.
 */
export function guessUsage(entries: readonly Entry[], beginning: unknown, answer: Entry): LanguageModelV3Usage {
  const known = entries.findLast(({ tokens }) => tokens !== undefined)?.tokens
  const first = known === undefined ? Math.ceil(JSON.stringify(beginning).length / lettersPerToken) : 0
  const total = first + contextOf(entries)
  return {
    inputTokens: { total, cacheRead: known, noCache: total - (known ?? 0), cacheWrite: undefined },
    outputTokens: { total: tokensIn([answer]), text: undefined, reasoning: undefined },
  }
}

const free: Price = { input: 0, output: 0, source: 'settings' }

function costOf({ inputTokens: input, outputTokens: output }: LanguageModelV3Usage, price: Price): number {
  const read = input.cacheRead ?? 0
  const written = input.cacheWrite ?? 0
  const fresh = Math.max(0, (input.total ?? 0) - read - written)
  const rates = price.above?.findLast(({ tokens }) => (input.total ?? 0) > tokens) ?? price
  const dollars =
    fresh * rates.input +
    read * (rates.cacheRead ?? rates.input) +
    written * (rates.cacheWrite ?? rates.input) +
    (output.total ?? 0) * rates.output
  return dollars / 1_000_000
}

const lettersPerToken = 4
const tokensPerPicture = 1500

/** A guess, for what no service has counted yet. */
export function tokensIn(entries: readonly Entry[]): number {
  let letters = 0
  let pictures = 0
  const count = (value: unknown) => {
    if (typeof value === 'string') letters += value.length
    else if (typeof value === 'object' && value) {
      const { type, mediaType } = value as { type?: string; mediaType?: string }
      if (mediaType && (type === 'file' || type === 'image-data')) pictures++
      else for (const [name, one] of Object.entries(value)) if (name !== 'providerOptions') count(one)
    }
  }
  for (const { message } of entries) count(message.content)
  return Math.ceil(letters / lettersPerToken) + pictures * tokensPerPicture
}

/** What the newest answer has counted, and a guess for all that came since. */
export function contextOf(entries: readonly Entry[]): number {
  const counted = entries.findLastIndex(({ tokens }) => tokens !== undefined)
  return (entries[counted]?.tokens ?? 0) + tokensIn(entries.slice(counted + 1))
}
