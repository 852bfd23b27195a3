/** What turns have used and cost, as the Engine tells it. Whatever is no finite number of at least 0 counts as unknown. */
import { isRecord } from '#core/records/open.ts'

/**
 * Null means that no usable number was told; 0 is a known amount.
 */
export interface TurnUsage {
  /** These seven in tokens. */
  total: number | null
  input: number | null
  output: number | null
  cacheHit: number | null
  cacheMiss: number | null
  reasoning: number | null
  cacheWrite: number | null
  firstTokenMs: number | null
  requestMs: number | null
  durationMs: number | null
  costUsd: number | null
}

export interface TurnUsageRecord {
  id: string
  status: string
  /** The one that answered. */
  model: string | null
  /** Milliseconds since the epoch. */
  startedAt: number | null
  endedAt: number | null
  durationMs: number | null
  firstTokenMs: number | null
  requestMs: number | null
  costUsd: number | null
  usage: TurnUsage | null
}

/**
 * Numbers written as text don't pass: '3' becomes null, while 0 stays 0.
 */
const amount = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null)
/**
 * Gives the trimmed text; a blank one comes out as null, so that ?? can move on to the next
 * candidate.
 */
const name = (value: unknown) => (typeof value === 'string' && value.trim()) || null

/**
 * Date.parse answers NaN for text it can't read, which ?? would let through as if it were a time;
 * so it becomes null.
 */
function moment(value: unknown): number | null {
  const ms = typeof value === 'string' ? Date.parse(value) : Number.NaN
  return Number.isNaN(ms) ? null : ms
}

/**
 * The cost comes as cost_usd, as a plain number in cost, or as a record with usd. A usable
 * cost_usd wins over the others. A record's usd is left out if usd_priced is exactly false;
 * without that flag it counts.
 */
function costOf({ cost_usd, cost }: Record<string, unknown>): number | null {
  if (!isRecord(cost)) return amount(cost_usd) ?? amount(cost)
  return amount(cost_usd) ?? (cost.usd_priced === false ? null : amount(cost.usd))
}

export function parseTurnUsage(told: unknown): TurnUsage | null {
  if (!isRecord(told)) return null
  const usage = {
    total: amount(told.total_tokens),
    input: amount(told.input_tokens),
    output: amount(told.output_tokens),
    cacheHit: amount(told.prompt_cache_hit_tokens),
    cacheMiss: amount(told.prompt_cache_miss_tokens),
    reasoning: amount(told.reasoning_tokens),
    cacheWrite: amount(told.prompt_cache_write_tokens) ?? amount(told.cache_write_tokens),
    firstTokenMs: amount(told.first_token_ms),
    requestMs: amount(told.request_ms),
    durationMs: amount(told.duration_ms),
    costUsd: costOf(told),
  }
  // Takes the first known of the four and asks whether there is one. A total of 0 keeps the usage;
  // cache, reasoning or time figures alone don't.
  return (usage.total ?? usage.input ?? usage.output ?? usage.costUsd) === null ? null : usage
}

/**
 * Without an id there is no record. The turn's own figures win and its usage fills the gaps: a
 * turn without duration_ms whose usage says 4 gets 4.
 */
export function parseTurnRecord(turn: unknown): TurnUsageRecord | null {
  if (!isRecord(turn) || typeof turn.id !== 'string' || !turn.id) return null
  const usage = parseTurnUsage(turn.usage)
  return {
    id: turn.id,
    status: typeof turn.status === 'string' ? turn.status : '',
    model: name(turn.effective_model) ?? name(turn.model),
    startedAt: moment(turn.started_at) ?? moment(turn.created_at),
    endedAt: moment(turn.ended_at),
    durationMs: amount(turn.duration_ms) ?? usage?.durationMs ?? null,
    firstTokenMs: amount(turn.first_token_ms) ?? usage?.firstTokenMs ?? null,
    requestMs: amount(turn.request_ms) ?? usage?.requestMs ?? null,
    costUsd: costOf(turn) ?? usage?.costUsd ?? null,
    usage,
  }
}

/** Of a whole conversation. */
export const parseTurnUsageList = (answer: unknown): TurnUsageRecord[] =>
  isRecord(answer) && Array.isArray(answer.turns) ? answer.turns.flatMap((turn) => parseTurnRecord(turn) ?? []) : []
