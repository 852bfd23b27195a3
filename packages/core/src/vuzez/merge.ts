/**
 * Many windows tell of the same conversations; this says which word counts. The host merges what all windows publish,
 * a page merges the host's board (at 0) with what it knows itself (at 1).
 */
import type { VuzezJob, VuzezNeed } from './job.ts'

export interface VuzezJobList {
  jobs: readonly VuzezJob[]
  /** When the list came. */
  at: number
}

interface Copy {
  job: VuzezJob
  at: number
}

/** One job for each conversation, ordered by id. A job that needs no change is the very object that came in. */
export function mergeVuzezJobs(lists: readonly VuzezJobList[]): VuzezJob[] {
  const conversations = new Map<string, Copy[]>()
  for (const { jobs, at } of lists) {
    for (const job of jobs) {
      const copies = conversations.get(job.id)
      if (copies) copies.push({ job, at })
      else conversations.set(job.id, [{ job, at }])
    }
  }
  return [...conversations.values()].map(mergeCopies).sort((a, b) => (a.id < b.id ? -1 : 1))
}

/** What a need is about: two copies with the same key wait for the same thing. */
export const vuzezNeedKey = (need: VuzezNeed) => need.approvalId ?? need.questionId ?? need.agentKey ?? need.what

function mergeCopies(copies: Copy[]): VuzezJob {
  const jobs = copies.sort(byWeight).map(({ job }) => job)
  const base = jobs[0]!
  const outcome = latestOutcome(jobs)
  const since = base.need && waitingSince(base.need, jobs)
  const need = base.need && since !== base.need.since ? { ...base.need, since } : base.need
  return outcome === base.outcome && need === base.need ? base : { ...base, outcome, need }
}

/** Who follows the conversation live knows best, then who has read further, then who spoke last. */
const byWeight = (a: Copy, b: Copy) => Number(b.job.live) - Number(a.job.live) || b.job.seq - a.job.seq || b.at - a.at

function latestOutcome(jobs: VuzezJob[]) {
  const latest = jobs.reduce<VuzezJob['outcome']>(
    (latest, { outcome }) => (outcome && (!latest || outcome.seq > latest.seq) ? outcome : latest),
    null,
  )
  const wentOn = latest && jobs.some((job) => isAtWork(job) && job.seq > latest.seq)
  return wentOn ? null : latest
}

const isAtWork = ({ state }: VuzezJob) => state === 'running' || state === 'stopping' || state === 'needs_you'

function waitingSince(need: VuzezNeed, jobs: VuzezJob[]) {
  const key = vuzezNeedKey(need)
  let first: number | null = null
  for (const { need: other } of jobs) {
    if (other?.since == null || vuzezNeedKey(other) !== key) continue
    if (first === null || other.since < first) first = other.since
  }
  return first
}
