/** Everybody: specialists first, then who is at work, by what they work on. */
import type { ReactNode } from 'react'
import { externalAgentModelName } from '#renderer/foundation/engine/agentOptions.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { PullRequestChip } from '#renderer/kit/styled/references/ReferenceChips.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { sessionRowStyles as rows } from '#renderer/sidebar/styles.ts'
import {
  type AgentBucketGroup,
  bucketAgentsByInitiative,
  pullRequestBadge,
  stateOfAgent,
} from '#renderer/transcript/agents/buckets.ts'
import { restWord, useToggled } from '#renderer/transcript/agents/rest.tsx'
import { VuzezMark } from '#renderer/vuzez/look/VuzezMark.tsx'
import styles from './crew.module.css'
import type { AgentAtWork, SpecialistAtWork } from './useCrewAtWork.ts'

/**
 * What a click leads to is decided by the owner of the list, which gets the specialist or agent
 * back through these callbacks. Only the button for managing the crew acts from within.
 */
interface CrewListProps {
  specialists: readonly SpecialistAtWork[]
  agents: readonly AgentAtWork[]
  onNavigate(): void
  /** Closes the list. */
  onLeave(): void
  onSpecialist(one: VuzezIdentity): void
  onAgent(agent: AgentAtWork): void
}

/**
 * Lays out two sections, each left out when it has nothing to show. Specialists keep the order
 * they come in, while agents are first grouped by initiative and then split into buckets by their
 * state.
 */
export function CrewList(props: CrewListProps): ReactNode {
  const { specialists, agents, onNavigate, onLeave, onSpecialist, onAgent } = props
  // Two separate sets of initiative names: one for groups that are folded away, one for groups
  // shown at full length. Folding a group therefore doesn't forget that it was expanded.
  const [folded, fold] = useToggled()
  const [expanded, expand] = useToggled()
  // The expanded names go into the grouping itself, which decides how many agents each group hands
  // out and how many it reports as hidden.
  const groups = bucketAgentsByInitiative(agents, { expandedGroups: expanded })

  // The list is closed and the owner told of the navigation before the page opens, so the list
  // doesn't stay over it.
  function manage() {
    onLeave()
    onNavigate()
    openCustomize('ossels')
  }
  return (
    <>
      <header className={styles.head}>
        <h2>{translate('crew.identities')}</h2>
        {isCustomizePageAvailable('ossels') && (
          <Button variant="ghost" data-size="compact" onClick={manage} data-sidebar-crew-manage="">
            {translate('customize.agents')}
          </Button>
        )}
      </header>
      {specialists.length > 0 && (
        <ul aria-label={translate('crew.identities')} data-sidebar-specialists="">
          {specialists.map((specialist) => (
            <li key={specialist.one.id}>
              <Specialist {...specialist} onOpen={() => onSpecialist(specialist.one)} />
            </li>
          ))}
        </ul>
      )}
      {groups.length > 0 && (
        <section aria-label={translate('vuzez.initiatives_heading')} data-sidebar-vuzez-rollup="">
          <h3>{translate('vuzez.initiatives_heading')}</h3>
          {groups.map((group) => (
            <Initiative
              key={group.initiative}
              group={group}
              isFolded={folded.has(group.initiative)}
              onFold={() => fold(group.initiative)}
              onExpand={() => expand(group.initiative)}
              onAgent={onAgent}
            />
          ))}
        </section>
      )}
    </>
  )
}

/**
 * One row for a specialist, with its model and a status mark at the end. The state is shown as a
 * mark only, and the word is passed along with it.
 */
function Specialist({ one, state, word, onOpen }: SpecialistAtWork & { onOpen(): void }) {
  // The null check keeps a specialist without a home from being marked as current while no
  // conversation is active.
  const isCurrent = useApp(({ activeId }) => activeId !== null && activeId === one.homeThreadId)
  const { id, name, color, externalAgentId: agent, model } = one
  // With an external agent, the name of its model is preferred and the agent's id is the fallback.
  // Without one, the plain model is shown, or nothing if that is missing too.
  const brain = agent ? (externalAgentModelName(agent, model) ?? agent) : model
  return (
    <button
      type="button"
      className={joinClasses(rows.row, styles.row)}
      title={name}
      aria-current={isCurrent ? 'page' : undefined}
      onClick={onOpen}
      data-ring="inside"
      data-sidebar-specialist={id}
    >
      <VuzezMark size={16} color={color} />
      <span className={joinClasses('cut', rows.label)}>{name}</span>
      <span className={rows.end}>
        {brain && <span className="cut">{brain}</span>}
        <StatusLine state={state} word={word} markOnly size={9} />
      </span>
    </button>
  )
}

interface InitiativeProps {
  /**
   * Already cut to what should be visible: `total` counts the whole group, while the `items` in
   * its buckets may be fewer.
   */
  group: AgentBucketGroup<AgentAtWork>
  isFolded: boolean
  onFold(): void
  onExpand(): void
  onAgent(agent: AgentAtWork): void
}

/**
 * A group with a heading that folds it, its buckets, and a button for the rest. It holds no state,
 * so folding and expanding go up to CrewList and come back as a new group.
 */
function Initiative({ group, isFolded, onFold, onExpand, onAgent }: InitiativeProps) {
  // The last button appears if agents are hidden or if an expanded group can be shortened again.
  // With a `hiddenCount` of 4 it is marked as more, and with 0 and `canCollapse` as less. Both
  // call `onExpand`, which toggles. A folded group shows neither buckets nor button.
  const { initiative, total, buckets, hiddenCount, canCollapse } = group
  const Chevron = isFolded ? ChevronRightIcon : ChevronDownIcon
  return (
    <div data-sidebar-initiative={initiative}>
      <button
        type="button"
        className={joinClasses(rows.row, styles.row)}
        aria-expanded={!isFolded}
        onClick={onFold}
        data-ring="inside"
        data-fresh=""
        data-sidebar-initiative-toggle=""
      >
        <Chevron size={12} />
        <span className={joinClasses('cut', rows.label)}>{initiative}</span>
        <span className={rows.end}>
          <CountTicker value={total} max={999} />
        </span>
      </button>
      {!isFolded &&
        buckets.map(({ key, labelKey, items, total }) => (
          <div key={key} data-sidebar-rollup-bucket={key}>
            <h4 className={styles.bucket}>
              {translate(labelKey)} <CountTicker value={total} max={999} />
            </h4>
            <ul>
              {items.map((agent) => (
                <li key={agent.key} className={styles.agent} data-sidebar-child={agent.key}>
                  <Agent agent={agent} onOpen={() => onAgent(agent)} />
                </li>
              ))}
            </ul>
          </div>
        ))}
      {!isFolded && (hiddenCount > 0 || canCollapse) && (
        <button
          type="button"
          className={joinClasses(rows.row, styles.row)}
          onClick={onExpand}
          data-ring="inside"
          {...(hiddenCount > 0 ? { 'data-sidebar-rollup-more': '' } : { 'data-sidebar-rollup-less': '' })}
        >
          <span className={rows.label}>{restWord(hiddenCount)}</span>
        </button>
      )}
    </div>
  )
}

/**
 * The row opens the agent, and the chip beside it opens the pull request. They are siblings
 * because a button can't hold another interactive element.
 */
function Agent({ agent, onOpen }: { agent: AgentAtWork; onOpen(): void }) {
  // The promise from this call has its rejection swallowed below, so a link that can't be opened
  // passes without a message.
  const openExternal = useHost(({ api }) => api.openExternal)
  const { title, state, pr } = agent
  // Without a badge there is no chip, and `reference` isn't used.
  const badge = pullRequestBadge(pr)
  // For number 12 in the repo `kit` the reference is `kit #12`. The label of the chip adds the
  // state in words, as the visible text is only `#12`.
  const reference = badge && translate('github.pr_label', { ref: `${badge.repo} #${badge.number}` })
  return (
    <>
      <button type="button" className={joinClasses(rows.row, styles.row)} onClick={onOpen} data-ring="inside">
        <StatusLine state={stateOfAgent[state]} word={title} markOnly size={10} />
        <span className={joinClasses('cut', rows.label)}>{title}</span>
      </button>
      {badge && (
        <PullRequestChip
          repo={badge.repo}
          number={badge.number}
          state={badge.state}
          refText={`#${badge.number}`}
          label={`${reference}, ${translate(badge.stateWordKey)}`}
          href={badge.url}
          onOpen={(url: string) => void openExternal(url).catch(() => {})}
        />
      )}
    </>
  )
}
