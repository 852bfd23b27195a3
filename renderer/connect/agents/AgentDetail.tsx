/*
 * Shows one external agent in a step of the connect dialog: its status, the models it offers, and
 * the buttons that set it up or put it to use. The service record and the host's abilities decide
 * which actions exist, while the models come from a cache that this step only reads. Every setup
 * button hands its action to one shared runner.
 */
import type { ReactNode } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import styles from '#renderer/connect/connect.module.css'
import { Step } from '#renderer/connect/dialog/Step.tsx'
import {
  cachedAgentModels,
  cachedThoughtLevels,
  useAgentOptionsVersion,
} from '#renderer/foundation/engine/agentOptions.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { AgentMark } from './AgentMark.tsx'
import { CopyCommand } from './CopyCommand.tsx'
import { agentModelsSummary, agentStatusLine } from './lines.ts'
import { advancedSetupActions, copySetupCommand, primarySetupAction, type SetupAction, signInAction } from './setup.ts'
import { useSetupActionRunner } from './useSetupActionRunner.ts'

interface AgentDetailProps {
  api: HostApi
  service: ExternalAgent
  /** Without it the agent can't be chosen here. */
  onUse?: (() => void) | undefined
}

/** One agent: how it stands, what it needs, and using it. */
export function AgentDetail({ api, service, onUse }: AgentDetailProps): ReactNode {
  // The result is dropped on purpose: the call is there to render again when the cached options
  // change, since the plain reads below don't subscribe to anything.
  useAgentOptionsVersion()
  const { id, name, runnable, reason } = service
  const run = useSetupActionRunner(api)
  const hasTerminal = api.terminal !== undefined
  const copied = copySetupCommand(service)
  // The setup step goes first. Signing in is offered only when there is no such step and the host
  // has a terminal; without a terminal this can end as null, and no button is drawn.
  const main = primarySetupAction(service, hasTerminal) ?? (hasTerminal ? signInAction(service) : null)
  const advanced = advancedSetupActions(service)

  const models = cachedAgentModels(id)
  // Before the agent was asked, models can be missing. The levels are then looked up without a
  // model, and an empty summary leaves its paragraph out.
  const summary = agentModelsSummary(models, cachedThoughtLevels(id, models?.current))
  const place = translate(isMac ? 'connectors.this_mac' : 'settings.row.this_computer')

  // Used for the advanced actions and the main one, so both carry the command as tooltip and run
  // alike.
  const button = (action: SetupAction, variant: 'primary' | 'glass') => (
    <Button
      key={action.key}
      variant={variant}
      title={action.command}
      data-service-action={action.key}
      onClick={() => void run(action)}
    >
      {translate(action.label)}
    </Button>
  )

  // At most one button at the bottom is primary. With onUse it is the one that uses the agent, and
  // the others are glass; without it the main action takes that place, and the copy button only
  // when it stands alone.
  return (
    <Step data-connect-agent={id}>
      <div className={styles.agent}>
        <AgentMark service={service} />
        <span className="cut">
          {name}
          <small className="cut">{`${agentStatusLine(service)} · ${place}`}</small>
        </span>
      </div>
      <section className={styles.about} data-connect-agent-model="">
        <h3>{translate('connect.agent.model')}</h3>
        <p>{translate('connect.agent.model_own', { agent: name })}</p>
        {summary && <p data-connect-agent-offers={models?.choices.length}>{summary}</p>}
        {runnable ? (
          <p>{translate('settings.row.agents.line')}</p>
        ) : (
          <p role="status">{reason || translate('connect.agent.start_later', { agent: name })}</p>
        )}
      </section>
      {advanced.length > 0 && (
        <CollapsibleSection title={translate('settings.page.advanced')}>
          <div className={styles.ways} data-connect-advanced="">
            {advanced.map((action) => button(action, 'glass'))}
          </div>
        </CollapsibleSection>
      )}
      {(onUse || copied || main) && (
        <div className={styles.actions}>
          {copied && <CopyCommand setup={copied} variant={main || onUse ? 'glass' : 'primary'} />}
          {main && button(main, onUse ? 'glass' : 'primary')}
          {onUse && (
            <Button variant="primary" data-connect-use-agent="" data-autofocus="" onClick={onUse}>
              {translate('model.use_for_new')}
            </Button>
          )}
        </div>
      )}
    </Step>
  )
}
