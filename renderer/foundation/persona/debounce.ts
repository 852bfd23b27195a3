/** Conversations change their state many times a second. What lasts too short to be read isn't shown. */
import type { VuzezJob } from '#core/vuzez/job.ts'
import { vuzezNeedKey } from '#core/vuzez/merge.ts'

interface Remembered {
  shown: VuzezJob
  signature: string
  pending: { job: VuzezJob; signature: string; since: number } | null
}

/** Belongs to whoever calls; begins empty. */
export type DebounceMemory = Map<string, Remembered>

/** A need is shown soon, other news a little later, and the end of a need at once. */
const needDelay = 200
const otherDelay = 400

/** What the person would notice. */
export const vuzezJobSignature = ({ state, need, outcome }: VuzezJob) =>
  JSON.stringify([state, need && vuzezNeedKey(need), outcome?.token ?? null])

/** `now` is in milliseconds of a clock that never goes back; at `wakeAt` there is something new without a new job. */
export function debounceVuzezJobs(
  memory: DebounceMemory,
  jobs: readonly VuzezJob[],
  now: number,
): { jobs: VuzezJob[]; wakeAt: number | null } {
  const ids = new Set(jobs.map(({ id }) => id))
  for (const id of memory.keys()) if (!ids.has(id)) memory.delete(id)

  let wakeAt: number | null = null
  const shown = jobs.map((job) => {
    const { remembered, due } = follow(memory.get(job.id), job, now)
    memory.set(job.id, remembered)
    if (due !== null) wakeAt = Math.min(due, wakeAt ?? due)
    return remembered.shown
  })
  return { jobs: shown, wakeAt }
}

function follow(
  known: Remembered | undefined,
  job: VuzezJob,
  now: number,
): { remembered: Remembered; due: number | null } {
  const signature = vuzezJobSignature(job)
  const show = { remembered: { shown: job, signature, pending: null }, due: null }
  if (!known) {
    if (job.state !== 'needs_you' || !job.need) return show
    const shown: VuzezJob = { ...job, state: 'resting', act: 'rest', need: null }
    const pending = { job, signature, since: now }
    return { remembered: { shown, signature: vuzezJobSignature(shown), pending }, due: now + needDelay }
  }
  if (signature === known.signature) return show

  const since = known.pending?.signature === signature ? known.pending.since : now
  const [before, after] = [known.shown.state === 'needs_you', job.state === 'needs_you']
  const due = since + (before === after ? otherDelay : after ? needDelay : 0)
  if (now >= due) return show
  const { title, seq, live, agents, spans, failed } = job
  const shown = { ...known.shown, title, seq, live, agents, spans, failed }
  return { remembered: { ...known, shown, pending: { job, signature, since } }, due }
}
