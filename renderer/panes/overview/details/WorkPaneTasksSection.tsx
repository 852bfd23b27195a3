import { type ReactNode, useRef, useState } from 'react'
import type { Outbox } from '#renderer/composer/sending/outbox.ts'
import { useOutbox } from '#renderer/composer/sending/outboxes.ts'
import { toast } from '#renderer/composer/sending/toast.ts'
import type { TaskItem } from '#renderer/composer/status/taskRules.ts'
import type { BuildPosture } from '#renderer/composer/view/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import styles from '#renderer/panes/overview/overview.module.css'
import { buildFromPlan, proceedWithPlan } from '#renderer/panes/overview/plan/buildFromPlan.ts'
import { PlanArtifactView } from '#renderer/panes/overview/plan/PlanArtifactView.tsx'
import { latestPlan, type PlanArtifact } from '#renderer/panes/overview/plan/planArtifact.ts'
import { usePlan } from '#renderer/panes/overview/plan/usePlan.ts'
import { WorkPaneTaskList } from '#renderer/panes/overview/tasks/TaskList.tsx'
import { type Feedback, useFeedback } from '#renderer/review/feedback/sendFeedback.ts'
import { useThreadResourceKey, useThreadTodo } from '#renderer/shell/stores/threadResources.ts'
import { Quiet, restingDetail, WorkPaneSection } from './WorkPaneSection.tsx'

/** The agent's list of tasks, and the plan that it has made. */
export default restingDetail(function WorkPaneTasksSection() {
  const key = useThreadResourceKey({ followSeq: false })
  const { data: todo } = useThreadTodo(key)
  const artifact = usePlan(key?.threadId ?? null)
  const plan = latestPlan(artifact)
  const todos: readonly TaskItem[] = todo?.items ?? []
  const steps = plan?.steps.map(({ step, status }) => ({ content: step, status })) ?? []
  const tasks = todos.length > 0 ? todos : steps
  const done = tasks.filter(({ status }) => status === 'completed').length
  const progress = translate('work.of', { done: formatNumber(done), total: formatNumber(tasks.length) })
  const hasPlan = plan !== null && (plan.title !== null || plan.recommendedApproach !== null || plan.steps.length > 0)

  function content(): ReactNode {
    if (key === null) return <Quiet text="work.no_conversation" />
    if (todos.length === 0 && !hasPlan) return <Quiet text="work.tasks_empty" />
    return (
      <>
        {tasks.length > 0 && <Progress done={done} total={tasks.length} text={progress} />}
        {todos.length > 0 && <WorkPaneTaskList items={todos} />}
        {hasPlan && <ThreadPlanBlock key={key.threadId} threadId={key.threadId} artifact={artifact!} />}
      </>
    )
  }
  return (
    <WorkPaneSection id="tasks" title="overview.tasks" aside={tasks.length > 0 && progress}>
      {content()}
    </WorkPaneSection>
  )
})

const Progress = ({ done, total, text }: { done: number; total: number; text: string }) => (
  <div
    role="progressbar"
    aria-label={translate('overview.tasks')}
    aria-valuemin={0}
    aria-valuemax={total}
    aria-valuenow={done}
    aria-valuetext={text}
    className={styles.bar}
  >
    <i style={{ scale: `${done / total} 1` }} />
  </div>
)

function ThreadPlanBlock({ threadId, artifact }: { threadId: string; artifact: PlanArtifact }) {
  const api = useHost(({ api }) => api)
  const outbox = useOutbox(threadId)
  const feedback = useFeedback()
  /** The same notes leave again under the same key. */
  const tried = useRef({ text: '', key: '' })
  const canBuild = useConversationPart(({ state }) => state.mode === 'plan' && state.activeTurnId === null)
  const [busy, setBusy] = useState(false)

  async function build(outbox: Outbox, posture: BuildPosture) {
    if (busy) return
    setBusy(true)
    const send = () => outbox.deliver({ text: proceedWithPlan, images: [], key: newOperationKey() })
    const { ok, message } = await buildFromPlan(api, threadId, posture, send)
    setBusy(false)
    if (!ok) toast(message ?? translate('actions.not_done'))
  }
  async function sendNotes({ send, find }: Feedback, text: string) {
    if (busy) return false
    setBusy(true)
    if (tried.current.text !== text) tried.current = { text, key: newOperationKey() }
    const { key } = tried.current
    const result = await send(text, key)
    const hasArrived = result.ok || (result.message !== null && (await find(key)) === 'arrived')
    setBusy(false)
    if (hasArrived) tried.current = { text: '', key: '' }
    else if (!result.ok && result.message) toast(result.message)
    return hasArrived
  }
  return (
    <div data-thread-plan="">
      <PlanArtifactView
        threadId={threadId}
        artifact={artifact}
        busy={busy}
        onBuild={outbox && canBuild ? (posture) => void build(outbox, posture) : undefined}
        onSendNotes={feedback ? (text) => sendNotes(feedback, text) : undefined}
      />
    </div>
  )
}
