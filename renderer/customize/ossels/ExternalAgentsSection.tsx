/*
 * Shows the external coding agents, with a button to the models page where that page is available.
 * `useAgentsRecord` reads nothing by itself: once the Engine is ready, the effect gives its `load`
 * to `keepConfigRead`, and what that returns serves as the cleanup. Another folder, a new `load`
 * or a change of readiness therefore ends the old arrangement before the next begins.
 */
import { type ReactNode, useEffect } from 'react'
import { AgentServices } from '#renderer/customize/models/AgentsSection.tsx'
import { useAgentsRecord } from '#renderer/customize/models/useAgentsRecord.ts'
import { ListSection } from '#renderer/customize/shared/ListSection.tsx'
import { keepConfigRead } from '#renderer/foundation/engine/configChanged.ts'
import { isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { openCustomize } from '#renderer/shell/stores/customize.ts'

export function ExternalAgentsSection(): ReactNode {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const { agents, load } = useAgentsRecord(api)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder may have other agents
  useEffect(() => (isReady ? keepConfigRead(load) : undefined), [isReady, load, folder])

  // Waits for the first answer about the route, so that the section doesn't appear half known.
  // Where the agents are switched off, the route stays null for good, and the section is shown all
  // the same.
  if (!isReady || (agents.enabled && agents.route === null)) return null
  return (
    <div data-agents-external="">
      <ListSection
        title={translate('agents.external_title')}
        line={translate('agents.external_subtitle')}
        aside={
          isCustomizePageAvailable('models') && (
            <Button
              variant="ghost"
              data-size="compact"
              onClick={() => openCustomize('models')}
              data-agents-open-models=""
            >
              {translate('agents.open_models')}
            </Button>
          )
        }
      >
        <AgentServices {...{ api, agents }} />
      </ListSection>
    </div>
  )
}
