/** What the Engine answers about a conversation's background jobs, its context and its costs. */
import { isRecord } from '#renderer/foundation/wire/fields.ts'

const jobStates = ['Running', 'Completed', 'Failed', 'Killed', 'TimedOut'] as const

/** A command that goes on while the agent does something else. */
export interface EngineJob {
  id: string
  threadId: string | null
  command: string
  status: (typeof jobStates)[number]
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

const textOr = <Other>(value: unknown, other: Other): string | Other => (typeof value === 'string' ? value : other)
const numberOr = <Other>(value: unknown, other: Other): number | Other =>
  Number.isFinite(value) ? (value as number) : other

/** Null for what is no list of jobs. One that can't be read makes it none: a job that is missing looks as if it had ended. */
export function parseEngineJobs(body: unknown): EngineJob[] | null {
  const all = isRecord(body) && Array.isArray(body.jobs) ? body.jobs.map(parseJob) : [null]
  return all.includes(null) ? null : (all as EngineJob[])
}

function parseJob(job: unknown): EngineJob | null {
  if (!isRecord(job)) return null
  const id = textOr(job.job_id, '') || textOr(job.id, '')
  const command = textOr(job.command, null)
  const status = jobStates.find((state) => state === job.status)
  if (!id || command === null || !status) return null
  return {
    ...{ id, command, status },
    threadId: textOr(job.thread_id, null),
    background: job.background === true,
    stale: job.stale === true,
    cwd: textOr(job.cwd, null),
    owner: textOr(job.owner, null),
    exitCode: numberOr(job.exit_code, null),
    elapsedMs: numberOr(job.elapsed_ms, 0),
    tail: [job.stdout_tail, job.stderr_tail]
      .map((text) => textOr(text, ''))
      .filter(Boolean)
      .join('\n'),
  }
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

export function parseContextWindow(body: unknown): ContextWindowUsage | null {
  if (!isRecord(body)) return null
  const number = (name: string) => numberOr(body[name], null)
  const [used, window] = [number('input_tokens'), number('window_tokens')]
  const [billedInput, availableInput] = [number('billed_input_tokens'), number('available_input_tokens')]
  const share = used !== null && window !== null && window > 0 ? (used / window) * 100 : null
  const percent = number('usage_percent') ?? share
  if ([percent, used, window, billedInput, availableInput].every((value) => value === null)) return null
  return {
    live: body.live === true,
    percent: percent === null ? null : Math.min(100, Math.max(0, percent)),
    ...{ used, window, billedInput, availableInput },
    compactAt: number('compaction_trigger_tokens'),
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

export function parseUsageTotals(body: unknown): UsageTotals | null {
  const totals = isRecord(body) ? body.totals : null
  if (!isRecord(totals)) return null
  const [input, output] = [numberOr(totals.input_tokens, null), numberOr(totals.output_tokens, null)]
  const [priced, unpriced] = [numberOr(totals.priced_turns, 0), numberOr(totals.unpriced_turns, 0)]
  if (!input && !output && !priced && !unpriced) return null
  const cost = numberOr(totals.cost_usd, null)
  const sources = Array.isArray(totals.pricing_provenances) ? totals.pricing_provenances : []
  return {
    ...{ input, output },
    cached: numberOr(totals.cached_tokens, 0),
    reasoning: numberOr(totals.reasoning_tokens, 0),
    costUsd: priced > 0 && cost !== null && cost >= 0 ? cost : null,
    partial: unpriced > 0,
    costSources: [...new Set(sources.filter((source) => typeof source === 'string'))].filter(
      (source) => source !== '' && source !== 'unknown',
    ),
  }
}
