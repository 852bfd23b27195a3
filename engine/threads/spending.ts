/** What turns have used and cost. */
import type { TurnRecord } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'

type Spending = Pick<TurnRecord, 'usage'>

/** In US dollars; null when nobody knows the price of all that it used. */
const costOf = ({ usage }: Spending) => (usage?.cost?.usd_priced ? usage.cost.usd : null)

function costsOf(turns: readonly Spending[]) {
  const costs = turns.map(costOf)
  const priced = costs.filter((cost) => cost !== null)
  return {
    cost_usd: priced.length ? priced.reduce((sum, cost) => sum + cost, 0) : null,
    priced_turns: priced.length,
    unpriced_turns: costs.length - priced.length,
  }
}

export function totalsOf(turns: readonly Spending[]) {
  const paid = turns.filter(({ usage }) => usage)
  const sum = (name: 'input_tokens' | 'output_tokens' | 'reasoning_tokens' | 'prompt_cache_hit_tokens') =>
    paid.reduce((total, { usage }) => total + (usage?.[name] ?? 0), 0)
  return {
    input_tokens: sum('input_tokens'),
    output_tokens: sum('output_tokens'),
    cached_tokens: sum('prompt_cache_hit_tokens'),
    reasoning_tokens: sum('reasoning_tokens'),
    ...costsOf(paid),
  }
}

/** By provider, the dearest first. What was copied into another conversation was paid once. */
export function spendingSince(sql: Sql, since: string) {
  const rows = sql.all<{ json: string }>(
    `select json from turns where iif(json_valid(json), json_extract(json, '$.created_at'), null) >= ?`,
    since,
  )
  const providers = new Map<string, Spending[]>()
  for (const { json } of rows) {
    const turn = readKept<TurnRecord>(json)
    // What needed no model has no provider, and cost nothing.
    if (!turn?.usage || !turn.effective_provider || turn.copy_of) continue
    const turns = providers.get(turn.effective_provider)
    if (turns) turns.push(turn)
    else providers.set(turn.effective_provider, [turn])
  }
  return [...providers]
    .map(([key, turns]) => ({ key, turns: turns.length, ...costsOf(turns) }))
    .toSorted((a, b) => (b.cost_usd ?? 0) - (a.cost_usd ?? 0) || b.turns - a.turns)
}
