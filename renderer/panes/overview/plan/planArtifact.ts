/** The plan that a conversation has made in plan mode, with its earlier versions, as the Engine tells it. */
import { isRecord } from '#core/records/open.ts'

const known = ['in_progress', 'completed'] as const

export interface PlanStep {
  step: string
  status: 'pending' | (typeof known)[number]
}

/** It has at least one of these. */
export interface ThreadPlan {
  title: string | null
  objective: string | null
  recommendedApproach: string | null
  steps: readonly PlanStep[]
}

export interface PlanRevision {
  revision: string
  plan: ThreadPlan
}

/** It has a plan or a revision. */
export interface PlanArtifact {
  current: ThreadPlan | null
  /** The revision that the current plan will be once there is a newer one, where the Engine tells. */
  currentId: string | null
  revisions: readonly PlanRevision[]
}

const textOf = (value: unknown): string | null => (typeof value === 'string' && value.trim()) || null

export function parseThreadPlan(value: unknown): ThreadPlan | null {
  if (!isRecord(value)) return null
  const steps = (Array.isArray(value.steps) ? value.steps : []).filter(isRecord).flatMap((entry): PlanStep[] => {
    const step = textOf(entry.step)
    return step ? [{ step, status: known.find((status) => status === entry.status) ?? 'pending' }] : []
  })
  const plan = {
    title: textOf(value.title),
    objective: textOf(value.objective),
    recommendedApproach: textOf(value.recommendedApproach) ?? textOf(value.recommended_approach),
    steps,
  }
  return plan.title || plan.objective || plan.recommendedApproach || steps.length > 0 ? plan : null
}

const isSamePlan = (a: ThreadPlan, b: ThreadPlan) => JSON.stringify(a) === JSON.stringify(b)

/** Some Engines list the current plan among its revisions. It is shown once. */
export function parsePlanArtifact(value: unknown): PlanArtifact | null {
  if (!isRecord(value)) return null
  const current = parseThreadPlan('current' in value ? value.current : value)
  const currentId = textOf(value.itemId)
  const listed: unknown[] = Array.isArray(value.revisions) ? value.revisions : []
  const isRich = listed.some((entry) => isRecord(entry) && ('itemId' in entry || 'superseded' in entry))

  const revisions = listed.flatMap((entry, at): PlanRevision[] => {
    if (!isRecord(entry)) return []
    const plan = parseThreadPlan('plan' in entry ? entry.plan : entry)
    if (!plan) return []
    const item = textOf(entry.itemId)
    if (isRich && current) {
      const isCurrent = entry.superseded === false || (item !== null && item === currentId)
      if (isCurrent || (at === 0 && isSamePlan(plan, current))) return []
    }
    const id = item ?? entry.revision ?? entry.id
    return [{ revision: typeof id === 'string' || typeof id === 'number' ? `${id}` : `${at + 1}`, plan }]
  })
  // Those come with the newest first.
  if (isRich) revisions.reverse()
  return current || revisions.length > 0 ? { current, currentId, revisions } : null
}

export const latestPlan = (artifact: PlanArtifact | null): ThreadPlan | null =>
  artifact?.current ?? artifact?.revisions.at(-1)?.plan ?? null
