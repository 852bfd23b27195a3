import type { PlanStep, ThreadPlan } from '#renderer/panes/overview/plan/planArtifact.ts'

const marks: Record<PlanStep['status'], string> = { completed: '[x]', in_progress: '[-]', pending: '[ ]' }

/** The plan as a document that can be read and talked about like any other. */
export function planMarkdown({ title, objective, recommendedApproach, steps }: ThreadPlan): string {
  const list = steps.map(({ step, status }, at) => `${at + 1}. ${marks[status]} ${step}`)
  return [
    ...[title && `# ${title}`, objective],
    ...(recommendedApproach ? ['## Approach', recommendedApproach] : []),
    ...(list.length > 0 ? ['## Steps', list.join('\n')] : []),
  ]
    .filter(Boolean)
    .join('\n\n')
}
