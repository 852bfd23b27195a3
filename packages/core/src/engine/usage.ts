/** What was spent, and with whom: since when the person asks, over all conversations of this computer. */
import { amount, count, lenient, orElse, orNull, record, someWords, words, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

const turns = late(() => orElse(count, 0))

export const ProviderSpending = record(() => ({
  /** The provider's entry, as the list of providers has it: `model_provider_id`, else `id`. */
  key: words,
  /** As that list calls it. */
  name: wordsOrNull,
  /** In US dollars, of the turns that have a price. */
  cost_usd: orNull(amount),
  priced_turns: turns,
  /** They used something that nobody knows the price of. What runs on the person's own computer is priced, at 0. */
  unpriced_turns: turns,
  turns,
}))
export type ProviderSpending = z.infer<typeof ProviderSpending>

export const usageLines = {
  /** `since` is a moment in ISO form; what began before it doesn't count. A provider without turns since then is left out. */
  'GET /v1/usage': {
    query: { group_by: z.literal('provider'), since: words },
    answer: record(() => ({ buckets: lenient(ProviderSpending).default([]).catch([]) })),
  },
} satisfies Lines

/** A limit of an agent program's own plan. */
const LimitWindow = record(() => ({
  /** 'weekly', '5h' … */
  name: words,
  used_percent: orNull(z.number()),
  resets_at: wordsOrNull,
}))

const AgentQuota = record(() => ({
  id: someWords,
  name: wordsOrNull,
  quota: orNull(record(() => ({ status: wordsOrNull, windows: orNull(lenient(LimitWindow)), reason: wordsOrNull }))),
}))

/** Agent programs count for themselves, and few tell. Ours can't ask them and has no such route. */
export const quotaLines = {
  'GET /v1/agents/external/quota': { answer: record(() => ({ agents: lenient(AgentQuota) })) },
} satisfies Lines
