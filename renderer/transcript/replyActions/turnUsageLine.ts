/** What it took to answer, in one line: "tern-3 · Took 14 s · 1,200 total tokens · 84% from cache · 640ms ttft · $0.03". */
import { formatDuration, formatNumber, formatUsd } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { usageText } from '#renderer/foundation/thread/agentView.ts'
import type { ThreadTurn } from '#renderer/foundation/thread/types.ts'
import type { TurnUsage, TurnUsageRecord } from '#renderer/transcript/threadInfo/turnUsage.ts'

export interface TurnFacts extends Pick<TurnUsageRecord, 'model' | (typeof measures)[number]> {
  tokens: Partial<TurnUsage> | null
}

const measures = ['durationMs', 'firstTokenMs', 'requestMs', 'costUsd'] as const

/** What the Engine told of the whole turn; where that leaves something open, what was heard while it went on. */
export function mergeLiveTurn(told: TurnUsageRecord | null, heard: ThreadTurn | null): TurnFacts {
  const [durationMs, firstTokenMs, requestMs, costUsd] = measures.map((name) => told?.[name] ?? heard?.[name] ?? null)
  const latest = heard?.latestCallOutput
  return {
    model: told?.model ?? null,
    durationMs: durationMs!,
    firstTokenMs: firstTokenMs!,
    requestMs: requestMs!,
    costUsd: costUsd!,
    tokens: told?.usage ?? (latest ? { output: latest.tokens } : null),
  }
}

/** Null when nothing is known. */
export function turnUsageLine({
  model,
  durationMs,
  firstTokenMs,
  requestMs,
  costUsd,
  tokens,
}: TurnFacts): string | null {
  const { total, input, output } = tokens ?? {}
  const cached = tokens && replyCachePercent(tokens)
  const parts = [
    model,
    durationMs && translate('replyrow.took', { time: formatDuration(durationMs) }),
    usageText({ total_tokens: total, input_tokens: input, output_tokens: output }),
    typeof cached === 'number' && translate('replyrow.cache', { percent: formatNumber(cached) }),
    firstTokenMs && `${waited(firstTokenMs)} ttft`,
    output && requestMs && `${rate((output * 1000) / requestMs)} tok/s`,
    costUsd && formatUsd(costUsd),
  ]
  return parts.filter(Boolean).join(' · ') || null
}

const waited = (ms: number) => (ms < 1000 ? `${Math.round(ms)}ms` : `${(ms / 1000).toFixed(1)}s`)
const rate = (perSecond: number) => (perSecond < 10 ? perSecond.toFixed(1) : formatNumber(Math.round(perSecond)))

/** Of what was sent, the share that the provider still knew. A little never shows as nothing, nor nearly all as all. */
export function replyCachePercent({ cacheHit, cacheMiss, input }: Partial<TurnUsage>): number | null {
  if (typeof cacheHit !== 'number') return null
  const missed = cacheMiss ?? (typeof input === 'number' ? Math.max(0, input - cacheHit) : null)
  if (missed === null || cacheHit + missed === 0) return null
  if (cacheHit === 0 || missed === 0) return missed === 0 ? 100 : 0
  return Math.min(99, Math.max(1, Math.round((cacheHit / (cacheHit + missed)) * 100)))
}
