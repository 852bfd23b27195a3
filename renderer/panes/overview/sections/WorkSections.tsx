/** What is under way in the conversation: its tasks and commands, and what went wrong with them. */
import type { ReactNode } from 'react'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { WorkPaneTaskList } from '#renderer/panes/overview/tasks/TaskList.tsx'
import { isJobLive, useAgeingJobs, useLiveJobs } from '#renderer/panes/panel/liveJobs.tsx'
import { BackgroundJobRow } from '#renderer/shell/pieces/jobs/BackgroundJobRow.tsx'
import { useThreadResourceKey, useThreadTodo } from '#renderer/shell/stores/threadResources.ts'
import { AgentRows, useOverviewAgents } from './AgentSections.tsx'
import { AllButton } from './AllButton.tsx'
import { OverviewSection } from './OverviewSection.tsx'

const MOST_TASKS = 3

/**
 * The section lives as long as some task is in progress or pending. When the last one is completed
 * it goes, along with its count of what is done.
 */
export function TasksSection(): ReactNode {
  const { data } = useThreadTodo(useThreadResourceKey({ followSeq: false }))
  const items = data?.items ?? []
  // All that is in progress comes before all that is pending, and each group keeps its order: A
  // pending, B in progress and C pending become B, A, C. The cut to `MOST_TASKS` therefore drops
  // pending ones first.
  const active = (['in_progress', 'pending'] as const).flatMap((now) => items.filter(({ status }) => status === now))
  if (active.length === 0) return null
  // This is measured against all the items, unlike the count: 2 completed, 1 in progress and 2
  // pending show a count of 3 and 2 of 5 done.
  const done = items.filter(({ status }) => status === 'completed').length
  return (
    <OverviewSection
      id="tasks"
      title={translate('overview.tasks')}
      count={active.length}
      startsOpen
      aside={translate('work.of', { done: formatNumber(done), total: formatNumber(items.length) })}
    >
      <WorkPaneTaskList items={active.slice(0, MOST_TASKS)} />
      <AllButton detail="tasks" label="overview.all_tasks" />
    </OverviewSection>
  )
}

export function BackgroundSection(): ReactNode {
  const { jobs, refresh } = useAgeingJobs()
  // Jobs that are no longer live leave this section; `AttentionSection` picks out those that
  // failed or timed out.
  const running = jobs.filter(isJobLive)
  if (running.length === 0) return null
  return (
    <OverviewSection id="background" title={translate('overview.background')} count={running.length} startsOpen>
      <JobRows jobs={running} onChanged={refresh} />
      <AllButton detail="background" label="overview.all_commands" />
    </OverviewSection>
  )
}

/** What nobody but the person can put right. Approvals have a section of their own. */
export function AttentionSection(): ReactNode {
  const isBlocked = useConversationPart(({ view }) => view.connection.state === 'blocked')
  const reason = useConversationPart(({ view }) => view.connection.reason)
  // A need that belongs to an approval or an agent is left out here, so the same matter isn't told
  // twice when its own rows show it.
  const need = useConversationPart(({ view: { needsYou: need } }) =>
    need && need.approvalId === null && need.agentKey === null ? need.text : null,
  )
  const { jobs, refresh } = useLiveJobs()
  const failed = jobs.filter(({ status }) => status === 'Failed' || status === 'TimedOut')
  // These are blocked agents, whereas `isBlocked` above is about the connection.
  const { blocked } = useOverviewAgents()
  // The need is compared with null here and below, so even an empty text keeps the section and its
  // line. One blocked agent or one failed job is enough as well.
  if (!isBlocked && need === null && blocked.length + failed.length === 0) return null
  return (
    <OverviewSection id="attention" title={translate('overview.attention')}>
      {isBlocked && <StatusLine state="blocked" word={reason ?? translate('state.disconnected')} />}
      {need !== null && <StatusLine state="needs-you" word={need} multiline />}
      <AgentRows agents={blocked} />
      {failed.length > 0 && <JobRows jobs={failed} onChanged={refresh} />}
    </OverviewSection>
  )
}

/**
 * Both callers pass the `refresh` of the same hook that gave them their jobs, so a change in a row
 * refreshes the list that it stands in.
 */
function JobRows({ jobs, onChanged }: { jobs: ReturnType<typeof useLiveJobs>['jobs']; onChanged(): void }) {
  // The key is read once here and handed to each row, as a hook can't be called inside the `map`
  // over a list that grows and shrinks.
  const thread = useThreadResourceKey({ followSeq: false })
  return (
    <ul>
      {jobs.map((job) => (
        <li key={job.id}>
          <BackgroundJobRow job={job} thread={thread} detailed onChanged={onChanged} />
        </li>
      ))}
    </ul>
  )
}
