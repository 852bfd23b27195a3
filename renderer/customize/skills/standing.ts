/** What goes along with every message, added up by where it comes from. */
import type { Read } from '#core/engine/line.ts'
import type { StandingItem } from '#core/engine/skills.ts'
import type { EngineLines } from '#core/engine/table.ts'

export type StandingContextReport = Read<EngineLines['GET /v1/threads/{id}/context/standing']>

const USUAL_BYTES = 65_536
const BYTES_A_TOKEN = 4

export interface StandingShare {
  /** "project", "user", or another word. */
  kind: string
  tokens: number
  /** Of the whole bar. */
  percent: number
}

export interface StandingSummary {
  tokens: number
  budget: number
  shares: StandingShare[]
  trimmed: number
  skipped: number
}

/** What the Engine counts apart, it names as its origin. */
const kindOf = ({ scope, origin }: StandingItem) => (origin === 'skills' || origin === 'connectors' ? origin : scope)

export function summarizeStandingContext({ items, delivery }: StandingContextReport): StandingSummary {
  const bytes = delivery?.cap_bytes ?? 0
  const budget = Math.round((bytes > 0 ? bytes : USUAL_BYTES) / BYTES_A_TOKEN)
  const sums = new Map<string, number>()
  for (const item of items) {
    const kind = kindOf(item)
    if (item.tokens_kept > 0) sums.set(kind, (sums.get(kind) ?? 0) + item.tokens_kept)
  }
  const tokens = [...sums.values()].reduce((sum, one) => sum + one, 0)
  const whole = Math.max(tokens, budget, 1)
  const count = (action: string) => items.filter((item) => item.action === action).length
  return {
    tokens,
    budget,
    shares: [...sums]
      .map(([kind, tokens]) => ({ kind, tokens, percent: Math.round((tokens * 1000) / whole) / 10 }))
      .sort((a, b) => b.tokens - a.tokens),
    trimmed: count('trimmed'),
    skipped: count('skipped'),
  }
}
