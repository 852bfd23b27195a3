/** What was spent with each model provider, as the Engine counts it. */
import type { EngineProvider } from '#core/engine/providers.ts'
import type { ProviderSpending } from '#core/engine/usage.ts'
import { compactSearchText } from '#renderer/foundation/engine/names.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import type { UsageTotals } from '#renderer/foundation/state/polled/resources.ts'

/** One provider's share. */
export interface UsageBucket {
  /** The Engine's name for its entry. */
  key: string
  /** For people. */
  name: string
  /** Null when no turn has a price. */
  costUsd: number | null
  /** Numbers of turns. */
  priced: number
  unpriced: number
  turns: number
}

export interface UsageByProvider {
  buckets: UsageBucket[]
  since: Date
}

/** Null when it can't be told now. */
export async function loadUsageByProvider(host: EngineHost, since: Date): Promise<UsageByProvider | null> {
  const usage = await look(host, 'GET /v1/usage', { query: { group_by: 'provider', since: since.toISOString() } })
  return usage && { buckets: usage.buckets.map(bucketOf), since }
}

const bucketOf = ({
  key,
  name,
  cost_usd,
  priced_turns: priced,
  unpriced_turns,
  turns,
}: ProviderSpending): UsageBucket => ({
  key,
  name: name || key,
  costUsd: priced > 0 ? (cost_usd ?? null) : null,
  priced,
  unpriced: unpriced_turns,
  turns,
})

/** Midnight of the first day, where the person is. */
export const startOfMonth = (date = new Date()): Date => new Date(date.getFullYear(), date.getMonth(), 1)

export type UsageAttribution =
  | { kind: 'matched'; usage: UsageBucket }
  /** There is usage, but none of this provider. */
  | { kind: 'unattributed' }
  | { kind: 'none' }

/** The share of a provider, which the Engine may count under any of its names, or under several. */
export function attributeUsage(
  provider: Pick<EngineProvider, 'id' | 'model_provider_id'>,
  name: string,
  { buckets }: Pick<UsageByProvider, 'buckets'>,
): UsageAttribution {
  const names = [provider.model_provider_id ?? '', provider.id, name].map(compactSearchText).filter(Boolean)
  const own = buckets.filter(({ key }) => names.includes(compactSearchText(key)))
  const [first] = own
  if (!first) return { kind: buckets.length ? 'unattributed' : 'none' }

  const sum = (of: (bucket: UsageBucket) => number) => own.reduce((total, bucket) => total + of(bucket), 0)
  const isWhole = own.every(({ costUsd, priced }) => costUsd !== null || priced === 0)
  const isPriced = own.some(({ costUsd }) => costUsd !== null)
  return {
    kind: 'matched',
    usage: {
      key: first.key,
      name: first.name,
      costUsd: isWhole && isPriced ? sum(({ costUsd }) => costUsd ?? 0) : null,
      priced: sum(({ priced }) => priced),
      unpriced: sum(({ unpriced }) => unpriced),
      turns: sum(({ turns }) => turns),
    },
  }
}

/** How much of what was sent the provider still knew. Never 100 when some of it was new. */
export function cacheHitPercent({ input, cached }: Pick<UsageTotals, 'input' | 'cached'>): number | null {
  if (!input || input < 0) return null
  return cached >= input ? 100 : Math.min(99, Math.floor((cached / input) * 100))
}
