import type { ContextWindowUsage, UsageTotals } from '#renderer/foundation/state/polled/resources.ts'
import { formatNumber, formatUsd } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'

export interface UsageSummary {
  /** The detail that says more. */
  pane: 'context' | 'cost'
  /** Of the context that is used. */
  percent: string | null
  /** In money, else in tokens. */
  cost: string | null
}

/** What a conversation has cost, in one word or two. */
export function costText({ costUsd, partial, input, output }: UsageTotals): string {
  if (costUsd !== null)
    return partial ? translate('work.cost_at_least', { cost: formatUsd(costUsd) }) : formatUsd(costUsd)
  const tokens = input !== null && output !== null ? input + output : 0
  const unpriced = translate('usage.not_priced')
  const count = tokens > 0 && translatePlural('usage.tokens', tokens)
  return count ? translate('common.pair', { a: count, b: unpriced }) : unpriced
}

export function overviewUsageSummary(
  context: ContextWindowUsage | null,
  usage: UsageTotals | null,
): UsageSummary | null {
  const share = context?.percent ?? null
  const percent = share === null ? null : `${formatNumber(Math.round(share))}%`
  const cost = usage && costText(usage)
  return percent || cost ? { pane: percent ? 'context' : 'cost', percent, cost } : null
}
