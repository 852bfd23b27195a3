/** Coding agents of other makers that could work here in place of a model. */
import type { ReactNode } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import { AgentServiceRow } from '#renderer/connect/agents/AgentServiceRow.tsx'
import { agentsListView } from '#renderer/foundation/engine/externalAgents.ts'
import { isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { settingsKitStyles as kit } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import styles from './models.module.css'
import type { AgentsRecord } from './useAgentsRecord.ts'

interface AgentsSectionProps {
  api: HostApi
  /**
   * Both components take the same record, so the section's frame and its content are judged by the
   * same enabled, route and list.
   */
  agents: AgentsRecord
}

export function AgentsSection({ api, agents }: AgentsSectionProps): ReactNode {
  // A list that isn't there yet goes in as null and an empty one as 0, so that waiting and having
  // no agents can be told apart.
  const view = agentsListView(agents.enabled, agents.route, agents.list?.length ?? null)
  // Leaves out the heading as well, where the list alone would still leave an empty section.
  if (view === 'hidden') return null
  return (
    <section className={kit.section} data-models-agents={view}>
      <div className={kit.head}>
        <h2>{translate('models.agents')}</h2>
        {isFilled(CustomizeSlot) && isCustomizePageAvailable('ossels') && (
          <div className={kit.action}>
            <Button variant="ghost" data-size="compact" onClick={() => openCustomize('ossels')}>
              {translate('models.open_agents_page')}
            </Button>
          </div>
        )}
      </div>
      <AgentServices {...{ api, agents }} />
    </section>
  )
}

/** The agents themselves, or why there are none. */
export function AgentServices({ api, agents: { enabled, route, list } }: AgentsSectionProps): ReactNode {
  // Worked out again here instead of being passed in, because this component is exported and can
  // be used without the section around it.
  const view = agentsListView(enabled, route, list?.length ?? null)
  // The view is a single value, so at most one of these branches shows. For hidden none does. The
  // reason branch also checks route itself, which rules out null and available before the route
  // becomes part of a text key.
  return (
    <>
      {view === 'loading' && (
        <div role="status" aria-busy aria-label={translate('models.agents')} className={styles.waiting}>
          <Skeleton height={28} />
          <Skeleton height={28} />
        </div>
      )}
      {view === 'disabled' && <p className={styles.none}>{translate('models.agents_enable_hint')}</p>}
      {view === 'empty' && <p className={styles.none}>{translate('models.agents_none')}</p>}
      {view === 'reason' && route !== 'available' && route && (
        <p className={styles.none}>{translate(`connect.agents.${route}`)}</p>
      )}
      {view === 'list' && (
        <div>
          {readyFirst(list ?? []).map((service) => (
            <AgentServiceRow key={service.id} {...{ api, service }} onOpen={({ id }) => openConnect({ agent: id })} />
          ))}
        </div>
      )}
    </>
  )
}

function readyFirst(agents: readonly ExternalAgent[]): ExternalAgent[] {
  // Found and runnable gives 0, found but not runnable 1, and not found 2, whatever runnable says
  // then.
  const rank = ({ found, runnable }: ExternalAgent) => (found && runnable ? 0 : found ? 1 : 2)
  // toSorted returns a new array, so the record's list keeps its order. The sort is stable: agents
  // of equal rank stay as they came. Ranks 1, 2, 0, 1 put the third agent first, then the first,
  // the fourth and the second.
  return agents.toSorted((a, b) => rank(a) - rank(b))
}
