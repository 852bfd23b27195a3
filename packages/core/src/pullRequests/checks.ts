/** What checks of a pull request amount to. */
import type { CheckEntry, CheckSummary } from '#core/records/pullRequests.ts'

export type CheckVerdict = CheckEntry['verdict']

/** A check run has both; the older kind of check has a state only, which stands for its conclusion. */
export interface CheckState {
  status?: string | null | undefined
  conclusion?: string | null | undefined
}

export interface CheckRollup {
  state?: string | null | undefined
  /**
   * `totalCount` may be larger than the number of `nodes`, which can be just the first of them.
   */
  contexts?: { totalCount?: number | null | undefined; nodes: readonly CheckState[] } | null | undefined
}

const pending = ['PENDING', 'EXPECTED', 'QUEUED', 'IN_PROGRESS', 'WAITING', 'REQUESTED']
const passed = ['SUCCESS', 'NEUTRAL', 'SKIPPED']
const failed = ['FAILURE', 'ERROR', 'CANCELLED', 'TIMED_OUT', 'ACTION_REQUIRED', 'STARTUP_FAILURE']

/**
 * A status other than COMPLETED decides alone, so IN_PROGRESS with SUCCESS is still pending. The
 * conclusion counts only when the status is COMPLETED or empty.
 */
export function checkVerdict(status: CheckState['status'], conclusion: CheckState['conclusion']): CheckVerdict {
  const [now, end] = [(status ?? '').toUpperCase(), (conclusion ?? '').toUpperCase()]
  if (now && now !== 'COMPLETED') return pending.includes(now) ? 'pending' : 'unknown'
  if (passed.includes(end)) return 'passed'
  if (failed.includes(end)) return 'failed'
  if (end === 'STALE') return 'stale'
  // PENDING as a conclusion means waiting only without a status; next to COMPLETED it is unknown.
  return !now && pending.includes(end) ? 'pending' : 'unknown'
}

/** Null: nobody knows of any. */
export const summarizeChecks = (checks: readonly CheckState[] | null): CheckSummary =>
  summarizeVerdicts(checks?.map(({ status, conclusion }) => checkVerdict(status, conclusion)) ?? null)

/**
 * Null gives the state `unknown`, an empty list `none`; both have a total of 0.
 */
export function summarizeVerdicts(verdicts: readonly CheckVerdict[] | null): CheckSummary {
  const summary: CheckSummary = { state: 'unknown', passed: 0, failed: 0, pending: 0, unknown: 0, total: 0 }
  if (!verdicts) return summary
  for (const verdict of verdicts) {
    summary.total++
    // Stale has no count of its own. Adding it to `unknown` keeps the four counts equal to the
    // total.
    summary[verdict === 'stale' ? 'unknown' : verdict]++
  }
  return { ...summary, state: stateOf(summary) }
}

/**
 * The order is the rule: one failure outweighs any number of pending checks, and `passing` needs
 * every check to have passed.
 */
function stateOf({ total, failed, pending, unknown }: CheckSummary): CheckSummary['state'] {
  if (total === 0) return 'none'
  if (failed > 0) return 'failing'
  if (pending > 0) return 'pending'
  return unknown > 0 ? 'unknown' : 'passing'
}

/** Of many checks the code host tells only the first, and one word for all. */
export function summarizeCheckRollup(rollup: CheckRollup | null | undefined): CheckSummary {
  if (!rollup) return summarizeChecks(null)
  const told = rollup.contexts?.nodes ?? []
  const summary = summarizeChecks(told)
  const all = (rollup.state ?? '').toUpperCase()
  const total = rollup.contexts?.totalCount ?? told.length
  // The failure may be among the checks that weren't told, so `failed` can be 0 here while the
  // state is `failing`.
  if (all === 'FAILURE' || all === 'ERROR') {
    return { ...summary, state: 'failing', total: Math.max(total, summary.total) }
  }
  if (total <= told.length || summary.state === 'failing') return summary
  const waits = all === 'PENDING' || all === 'EXPECTED'
  // With 3 checks told of 10, all passed, and the word PENDING, this gives `pending` with `passed`
  // 3 and `total` 10: the counts cover only what was told.
  return { ...summary, state: all === 'SUCCESS' ? 'passing' : waits ? 'pending' : 'unknown', total }
}
