import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { useAgeingJobs } from '#renderer/panes/panel/liveJobs.tsx'
import { BackgroundJobRow } from '#renderer/shell/pieces/jobs/BackgroundJobRow.tsx'
import { FleetRuns } from '#renderer/panes/overview/slots.ts'
import { useThreadResourceKey } from '#renderer/shell/stores/threadResources.ts'
import { Quiet, restingDetail, WorkPaneSection } from './WorkPaneSection.tsx'

/** The commands of the conversation that go on by themselves. */
export default restingDetail(function WorkPaneBackgroundSection() {
  const thread = useThreadResourceKey({ followSeq: false })
  const { jobs, refresh } = useAgeingJobs()
  return (
    <WorkPaneSection id="background" title="overview.background" aside={jobs.length > 0 && formatNumber(jobs.length)}>
      {thread === null ? (
        <Quiet text="work.no_conversation" />
      ) : jobs.length === 0 ? (
        <Quiet text="work.background_empty" />
      ) : (
        <ul>
          {jobs.map((job) => (
            <li key={job.id}>
              <BackgroundJobRow job={job} thread={thread} detailed onChanged={refresh} />
            </li>
          ))}
        </ul>
      )}
      <FleetRuns />
    </WorkPaneSection>
  )
})
