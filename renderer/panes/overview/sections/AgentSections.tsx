/** The conversation's agents: what has come of them, and who is at work. */
import { type ReactNode, useState } from 'react'
import { mayStopAgent } from '#renderer/composer/sending/rights.ts'
import { useLiveClock } from '#renderer/foundation/page/useLiveClock.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AgentView } from '#renderer/foundation/thread/types.ts'
import { groupOverviewAgents } from '#renderer/panes/overview/agentGroups.ts'
import { AgentDetailSheet } from '#renderer/transcript/agents/AgentDetailSheet.tsx'
import type { AgentBucketGroup } from '#renderer/transcript/agents/buckets.ts'
import { LinkedSessions } from '#renderer/transcript/agents/LinkedSessions.tsx'
import { OverviewAgentRow } from '#renderer/transcript/agents/OverviewAgentRow.tsx'
import { isAgentLive } from '#renderer/transcript/agents/pieces.tsx'
import { RestButton, useToggled } from '#renderer/transcript/agents/rest.tsx'
import { AllButton } from './AllButton.tsx'
import { OverviewSection } from './OverviewSection.tsx'
import styles from './sections.module.css'

/**
 * One shared array, so that the fallback is the same object in every render.
 */
const none: readonly AgentView[] = []

export function AgentRows({ agents }: { agents: readonly AgentView[] }): ReactNode {
  const commands = useConversationPart(({ commands }) => commands)
  // Joined into one string because strings compare by value: while the same agents may be stopped,
  // the selector's result is equal. A new array would differ each time. The keys must hold no line
  // break for the split below to restore them.
  const stoppable = useConversationPart((conversation) =>
    agents
      .filter(({ key }) => mayStopAgent(conversation, key))
      .map(({ key }) => key)
      .join('\n'),
  )
  // When none may be stopped, the empty string splits into one empty key, which matches no agent
  // that has a key.
  const keys = stoppable?.split('\n') ?? []
  if (!commands || agents.length === 0) return null
  return (
    <ul>
      {agents.map((agent) => (
        <OverviewAgentRow key={agent.key} {...{ agent, commands }} mayStop={keys.includes(agent.key)} />
      ))}
    </ul>
  )
}

/**
 * The default for callers that expand nothing, created once rather than on each call.
 */
const folded: ReadonlySet<string> = new Set()

/** `expanded` are the groups that the person wants to see whole; `now` is for who shows how long linked ones have worked. */
export function useOverviewAgents(expanded = folded, now = 0) {
  const agents = useConversationPart(({ view }) => view.agents) ?? none
  // A conversation with a `conversationId` counts as shared. Workspace changes are then not passed
  // on to the grouping, even if the app has some.
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null) === true
  const hasChanges = useApp(({ changes }) => Boolean(changes?.files.length))
  return groupOverviewAgents(agents, now, { hasWorkspaceChanges: hasChanges && !isShared, expanded })
}

/**
 * Needs neither the expanded groups nor the clock, as it shows no rollups and no linked sessions.
 * With nothing ready the whole section is absent, heading included.
 */
export function ReadySection(): ReactNode {
  const { ready } = useOverviewAgents()
  if (ready.length === 0) return null
  return (
    <OverviewSection id="ready" title={translate('overview.ready_to_review')} count={ready.length} startsOpen>
      <AgentRows agents={ready} />
    </OverviewSection>
  )
}

export function AgentsSection(): ReactNode {
  // Holds the initiatives that were toggled. The set goes into the grouping, which returns the
  // groups to draw, so a toggle works by grouping anew rather than by hiding rows here.
  const [expanded, toggle] = useToggled()
  const isLive = useConversationPart(({ view }) => view.agents.some(isAgentLive)) === true
  // The clock is told whether any agent is live, and its time becomes the `now` of the grouping.
  const { linked, rollups, remaining, count } = useOverviewAgents(expanded, useLiveClock(isLive))
  // `count` comes from the grouping, and zero leaves out the section with its button for all
  // agents.
  if (count === 0) return null
  return (
    <OverviewSection id="agents" title={translate('overview.agents')} count={count} startsOpen>
      <LinkedAgents sessions={linked} />
      {rollups.map((group) => (
        <Rollup key={group.initiative} group={group} onToggle={() => toggle(group.initiative)} />
      ))}
      <AgentRows agents={remaining} />
      <AllButton detail="agents" label="overview.all_agents" />
    </OverviewSection>
  )
}

function LinkedAgents({ sessions }: Pick<Parameters<typeof LinkedSessions>[0], 'sessions'>) {
  // Keeps the key rather than the agent, so the open sheet is given the agent as it is in the
  // latest view. If the agent leaves the view, the lookup finds nothing and the sheet goes away.
  const [openKey, setOpenKey] = useState<string | null>(null)
  const agent = useConversationPart(({ view }) => view.agents.find(({ key }) => key === openKey))
  const commands = useConversationPart(({ commands }) => commands)
  return (
    <>
      <LinkedSessions sessions={sessions} onOpen={setOpenKey} />
      {agent && commands && (
        <AgentDetailSheet {...{ agent, commands }} startedBy={null} open onOpenChange={() => setOpenKey(null)} />
      )}
    </>
  )
}

interface RollupProps {
  group: AgentBucketGroup<AgentView>
  onToggle(): void
}

/**
 * Shows one initiative with its agents by bucket. The numbers in the headings are the `total` of
 * the group and of each bucket, not the length of `items`, so a heading need not match the rows
 * drawn below it.
 */
function Rollup({ group, onToggle }: RollupProps) {
  const { initiative, total, buckets } = group
  return (
    <section aria-label={initiative}>
      <h3 className={styles.group}>
        <span dir="auto" className="cut">
          {initiative}
        </span>
        <span className={styles.count}>{formatNumber(total)}</span>
      </h3>
      {buckets.map(({ key, labelKey, items, total }) => (
        <div key={key}>
          {/* Their marks say it of those who work or are done. */}
          <h4 className={key === 'running' || key === 'ready' ? 'unseen' : styles.group}>
            {translate('common.pair', { a: translate(labelKey), b: formatNumber(total) })}
          </h4>
          <AgentRows agents={items} />
        </div>
      ))}
      <RestButton {...{ group, onToggle }} className={styles.more} />
    </section>
  )
}
