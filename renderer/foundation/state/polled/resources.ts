/** What pages make of the Engine's answers about background jobs, and about a conversation's context and costs. */
import type { Jobs } from '#core/engine/jobs.ts'
import type { ContextUsage, ThreadUsage } from '#core/engine/threads.ts'

/** A command that goes on while the agent does something else. */
export interface EngineJob {
  id: string
  threadId: string | null
  command: string
  status: Jobs['jobs'][number]['status']
  background: boolean
  /** Nobody watches it any more. */
  stale: boolean
  cwd: string | null
  owner: string | null
  exitCode: number | null
  elapsedMs: number
  /** The end of what it has written. */
  tail: string
}

/** Null when one has no id: a job that is missing looks as if it had ended. */
export function jobsOf({ jobs }: Jobs): EngineJob[] | null {
  const all = jobs.map((job) => ({
    id: job.job_id || job.id || '',
    threadId: job.thread_id ?? null,
    command: job.command,
    status: job.status,
    background: job.background === true,
    stale: job.stale === true,
    cwd: job.cwd ?? null,
    owner: job.owner ?? null,
    exitCode: job.exit_code ?? null,
    elapsedMs: job.elapsed_ms ?? 0,
    tail: [job.stdout_tail, job.stderr_tail].filter(Boolean).join('\n'),
  }))
  return all.every(({ id }) => id) ? all : null
}

/** How full the model's memory of the conversation is, in tokens. */
export interface ContextWindowUsage {
  live: boolean
  percent: number | null
  used: number | null
  window: number | null
  /** Here the Engine shortens the conversation. */
  compactAt: number | null
  billedInput: number | null
  availableInput: number | null
}

export function contextOf(usage: ContextUsage): ContextWindowUsage | null {
  const { input_tokens: used = null, window_tokens: window = null } = usage
  const { billed_input_tokens: billedInput = null, available_input_tokens: availableInput = null } = usage
  const share = used !== null && window !== null && window > 0 ? (used / window) * 100 : null
  const percent = usage.usage_percent ?? share
  if ([percent, used, window, billedInput, availableInput].every((value) => value === null)) return null
  return {
    live: usage.live === true,
    percent: percent === null ? null : Math.min(100, Math.max(0, percent)),
    ...{ used, window, billedInput, availableInput },
    compactAt: usage.compaction_trigger_tokens ?? null,
  }
}

export interface UsageTotals {
  input: number | null
  output: number | null
  cached: number
  reasoning: number
  /** Null while nothing has a price. */
  costUsd: number | null
  /** Some turns have none. */
  partial: boolean
  /** Who said what it costs. */
  costSources: string[]
}

export function totalsOf({ totals }: ThreadUsage): UsageTotals | null {
  const { input_tokens: input = null, output_tokens: output = null, cost_usd: cost } = totals
  const [priced, unpriced] = [totals.priced_turns ?? 0, totals.unpriced_turns ?? 0]
  if (!input && !output && !priced && !unpriced) return null
  const sources = new Set(totals.pricing_provenances)
  return {
    ...{ input, output },
    cached: totals.cached_tokens ?? 0,
    reasoning: totals.reasoning_tokens ?? 0,
    costUsd: priced > 0 && typeof cost === 'number' && cost >= 0 ? cost : null,
    partial: unpriced > 0,
    costSources: [...sources].filter((source) => source !== '' && source !== 'unknown'),
  }
}
