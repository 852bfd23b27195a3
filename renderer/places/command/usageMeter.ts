/** What a provider has cost this month, in a few words. */
import type { EngineProvider } from '#core/engine/providers.ts'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { formatUsd } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { attributeUsage, type UsageByProvider } from '#renderer/shell/pieces/usage/spending.ts'
import type { Meter } from './pieces.tsx'

const quiet = (value: string): Meter => ({ value, isQuiet: true })

/** `usage` of null: it couldn't be read. */
export function providerUsageMeter(provider: EngineProvider, usage: UsageByProvider | null): Meter {
  if (!usage) return quiet(translate('command.unknown'))
  const found = attributeUsage(provider, providerDisplayName(provider), usage)
  // The Engine leaves out whoever has answered nothing.
  if (found.kind !== 'matched') return quiet(translate('command.usage.none'))
  const { costUsd, turns, unpriced } = found.usage
  if (costUsd === null) {
    return { value: translate('command.usage.cost_unknown'), more: translatePlural('command.usage.turns', turns) }
  }
  return {
    value: translate('command.usage.month', { amount: formatUsd(costUsd) }),
    more: unpriced > 0 ? translatePlural('command.usage.unpriced', unpriced) : null,
  }
}
