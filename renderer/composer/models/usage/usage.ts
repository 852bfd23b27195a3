/** What the usage panel shows: asked for ahead, kept for a minute, and shared by all that open it. */
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { formatUsd } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { loadUsageByProvider, startOfMonth, type UsageBucket } from '#renderer/shell/pieces/usage/spending.ts'
import { type AgentQuota, loadAgentQuotas } from './limits.ts'

export const USAGE_TIMEFRAMES = ['today', 'week', 'month'] as const
export type Period = (typeof USAGE_TIMEFRAMES)[number]

export interface UsageSnapshot {
  /** Null when it can't be told now. */
  spent: UsageBucket[] | null
  agents: AgentQuota[]
}

/** Midnight where the person is. A week is today and the six days before. */
export function usageSince(period: Period, now = new Date()): Date {
  if (period === 'month') return startOfMonth(now)
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - (period === 'week' ? 6 : 0))
}

interface Kept {
  usage: UsageSnapshot | null
  isLoading: boolean
  at: number
}

const FRESH_MS = 60_000

export type UsageStore = ReturnType<typeof createUsageStore>

export function createUsageStore(clock: Clock = systemClock) {
  /** By whose it is, and the period. */
  const store = createStore<ReadonlyMap<string, Kept>>(() => new Map())
  const keep = (key: string, kept: Kept) => store.setState(new Map(store.getState()).set(key, kept), true)

  return {
    store,
    keyOf: (owner: string, period: Period) => `${period} ${owner}`,
    async load(host: EngineHost & Pick<HostApi, 'state'>, key: string, period: Period, isForced = false) {
      const { usage = null, isLoading = false, at = 0 } = store.getState().get(key) ?? {}
      // What couldn't be told isn't worth keeping.
      const isFresh = usage?.spent && clock.elapsed() - at < FRESH_MS
      if (isLoading || (isFresh && !isForced)) return
      keep(key, { usage, isLoading: true, at })
      const [spent, agents] = await Promise.all([
        loadUsageByProvider(host, usageSince(period, new Date(clock.now()))),
        loadAgentQuotas(host),
      ])
      keep(key, { usage: { spent: spent?.buckets ?? null, agents }, isLoading: false, at: clock.elapsed() })
    },
  }
}

// In words ---------------------------------------------------------------------------------------------------------------

export function spendLineText({ costUsd, turns: n, unpriced }: UsageBucket): { amount: string; detail: string } {
  const turns = translatePlural('usage.turn', n)
  if (costUsd === null) return { amount: translate('usage.not_priced'), detail: turns }
  const detail = unpriced > 0 ? translate('usage.turns_unpriced', { turns, n: unpriced }) : turns
  return { amount: formatUsd(costUsd), detail }
}

/** Null while nothing has a price. */
export function spendTotal(buckets: readonly UsageBucket[]): { amount: string; isPartial: boolean } | null {
  const priced = buckets.flatMap(({ costUsd }) => costUsd ?? [])
  if (!priced.length) return null
  return {
    amount: formatUsd(priced.reduce((sum, cost) => sum + cost)),
    isPartial: buckets.some(({ costUsd, unpriced }) => costUsd === null || unpriced > 0),
  }
}
