/** The agents of a conversation above it, by what they work for. */
import { type ReactNode, useState } from 'react'
import { useActivePane, useHost, useLayout } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { agentsAtWork } from '#renderer/foundation/thread/agentView.ts'
import type { AgentView, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { PullRequestChip } from '#renderer/kit/styled/references/ReferenceChips.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { groupAgentsByInitiative, type InitiativeGroup } from '#renderer/transcript/cardRecords/initiatives.ts'
import { AgentDetailSheet } from './AgentDetailSheet.tsx'
import styles from './agents.module.css'
import { pullRequestBadge, stateOfAgent } from './buckets.ts'
import { RestButton, useToggled } from './rest.tsx'

/**
 * One shared array, so that the fallback is the same object at each render.
 */
const none: readonly AgentView[] = []

export function AgentRollups(): ReactNode {
  useLocale()
  const agents = useConversationPart(({ view }) => view.agents) ?? none
  const commands = useConversationPart(({ commands }) => commands)
  const isOverviewBeside = useOverviewBeside()
  const [expanded, toggle] = useToggled()
  // The groups that the reader has unfolded go into the grouping, which decides what is visible in
  // each.
  const groups = groupAgentsByInitiative(agentsAtWork(agents), { expandedGroups: expanded })
  // Adds up all agents of the groups, not just the visible ones: groups of 3 and 1 give 4, however
  // many pills are drawn.
  const started = groups.reduce((sum, group) => sum + group.agents.length, 0)
  const isAtWork = groups.some(({ counts }) => counts.running + counts.needsYou > 0)
  // The hooks stand above this return, since React needs them in the same order at each render. A
  // single agent gets no section, nor do several of which none runs or needs somebody. Two groups
  // of one agent each make 2 and are shown, if one of the two is at work.
  if (!commands || started < 2 || !isAtWork || isOverviewBeside) return null
  return (
    <section aria-label={translate('overview.agents')} className={styles.rollups} data-vuzez-rollups="">
      {groups.map((group) => (
        <Rollup key={group.initiative} {...{ group, commands }} onToggle={() => toggle(group.initiative)} />
      ))}
    </section>
  )
}

/** It says the same, and more. */
function useOverviewBeside(): boolean {
  // An open right side counts as beside the conversation in the wide layout alone. The pane is
  // checked too, because another one may be open there.
  const isBeside = useLayout(({ wide, rightOpen }) => wide && rightOpen)
  const [pane] = useActivePane()
  return isBeside && pane === 'overview'
}

interface RollupProps {
  group: InitiativeGroup
  commands: ThreadCommands
  onToggle(): void
}

function Rollup({ group, commands, onToggle }: RollupProps) {
  const { initiative, agents, visible, counts } = group
  // One key for the whole group, so at most one of its sheets is open: setting another agent's key
  // closes the former. Each group has its own, and null means that all are closed.
  const [openKey, setOpenKey] = useState<string | null>(null)
  // The total covers the folded agents as well. Those that need somebody aren't in this summary;
  // they get a status line of their own when there are any.
  const summary = { total: formatNumber(agents.length), running: formatNumber(counts.running) }
  // Each pill is the trigger of its own sheet. With startedBy null, the sheet can name an origin
  // from the agent's startedFrom alone. The chip stands beside the trigger, not inside it, so a
  // click on it doesn't open the sheet.
  return (
    <section aria-label={initiative} data-rollup-group={initiative}>
      <header>
        <h3 dir="auto" className="cut">
          {initiative}
        </h3>
        <small>{translate('vuzez.rollup.group_summary', summary)}</small>
        {counts.needsYou > 0 && (
          <StatusLine state="needs-you" word={translate('state.needs_you')} detail={formatNumber(counts.needsYou)} />
        )}
      </header>
      <div className={styles.pills}>
        {visible.map((agent) => (
          <span key={agent.key} className={styles.pair} data-rollup-item={agent.key}>
            <AgentDetailSheet
              {...{ agent, commands }}
              startedBy={null}
              open={openKey === agent.key}
              onOpenChange={(open) => setOpenKey(open ? agent.key : null)}
              trigger={
                <button type="button" className={styles.pill} data-rollup-agent={agent.key}>
                  <StatusLine state={stateOfAgent[agent.state]} word={agent.word} markOnly size={12} />
                  <span dir="auto" className="cut">
                    {agent.title}
                  </span>
                  {agent.reason && <small className="cut">{agent.reason}</small>}
                </button>
              }
            />
            <RollupPullRequestChip pr={agent.pr} />
          </span>
        ))}
        <RestButton {...{ group, onToggle }} />
      </div>
    </section>
  )
}

/** Names a pull request that is known well enough. */
export function RollupPullRequestChip({ pr }: Pick<AgentView, 'pr'>): ReactNode {
  // Read before the return below, as a hook must not depend on whether there is a badge.
  const openExternal = useHost(({ api }) => api.openExternal)
  const badge = pullRequestBadge(pr)
  if (!badge) return null
  const { repo, number, state, url } = badge
  const word = translate(badge.stateWordKey)
  // The state is spoken as part of the label, after the repository and number. A rejected
  // openExternal is swallowed here, so the click ends without a message.
  return (
    <PullRequestChip
      {...{ repo, number, state }}
      refText={`#${number}`}
      label={`${translate('github.pr_label', { ref: `${repo} #${number}` })}, ${word}`}
      href={url}
      onOpen={(href: string) => void openExternal(href).catch(() => {})}
    />
  )
}
