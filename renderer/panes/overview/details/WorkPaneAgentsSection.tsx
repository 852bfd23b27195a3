import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { AgentRows } from '#renderer/panes/overview/sections/AgentSections.tsx'
import { Quiet, restingDetail, WorkPaneSection } from './WorkPaneSection.tsx'

/** All agents of the conversation, in the order in which they came. */
export default restingDetail(function WorkPaneAgentsSection() {
  const agents = useConversationPart(({ view }) => view.agents) ?? []
  return (
    <WorkPaneSection id="agents" title="overview.agents" aside={agents.length > 0 && formatNumber(agents.length)}>
      {agents.length > 0 ? <AgentRows agents={agents} /> : <Quiet text="work.agents_empty" />}
    </WorkPaneSection>
  )
})
