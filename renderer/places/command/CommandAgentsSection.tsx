/** Coding agents of other makers that are on this computer. */
import type { ReactNode } from 'react'
import { AgentServiceRow } from '#renderer/connect/agents/AgentServiceRow.tsx'
import { externalAgentsEnabled } from '#renderer/foundation/engine/externalAgents.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { type ExternalAgentsProbe, probeExternalAgents } from '#renderer/shell/pieces/usage/probeAgents.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import styles from './command.module.css'
import { CommandComing, CommandFailure, CommandNotice, CommandSection } from './pieces.tsx'
import { useSectionLoad } from './useSectionLoad.ts'

/**
 * With external agents switched off, only the notice shows, with a button that opens the plugins.
 * Otherwise the kind of the load picks what is shown: waiting, a failure with a retry, a notice or
 * the list.
 */
export function CommandAgentsSection({ refreshes }: { refreshes: number }): ReactNode {
  const api = useHost(({ api }) => api)
  const version = useHost(({ state }) => state.engine.version)
  const isOn = externalAgentsEnabled()
  // When the switch is off, the loader answers `loading` without probing, and the notice stands in
  // its place. A press of refresh, another engine version or a change of the switch each call for
  // a new load.
  const { load, reload } = useSectionLoad<ExternalAgentsProbe>(
    async () => (isOn ? probeExternalAgents(api, version) : { kind: 'loading' }),
    [api, isOn, refreshes, version],
  )
  // Two kinds are nested here: the outer one tells whether the load has ended, the inner one what
  // the probe found. Null and an empty list differ below: once ready, null reads as unsupported,
  // and an empty list as none found.
  const agents = load.kind === 'ready' && load.value.kind === 'available' ? load.value.agents : null
  // Connecting an agent reloads the section, so that its row follows the new state.
  return (
    <CommandSection title={translate('command.agents')} line={translate('command.agents.line')}>
      {!isOn && (
        <CommandNotice>
          {translate('command.agents.off')}
          <Button variant="ghost" onClick={() => openCustomize('plugins')}>
            {translate('command.agents.open')}
          </Button>
        </CommandNotice>
      )}
      {isOn && load.kind === 'loading' && <CommandComing />}
      {isOn && load.kind === 'failed' && (
        <CommandFailure text={translate('connect.agents.unreachable')} onRetry={() => void reload()} />
      )}
      {isOn && load.kind === 'ready' && !agents?.length && (
        <CommandNotice>{translate(agents ? 'command.agents.none' : 'command.agents.unsupported')}</CommandNotice>
      )}
      {isOn && agents && agents.length > 0 && (
        <ul aria-label={translate('command.agents')} className={styles.agents}>
          {agents.map((service) => (
            <li key={service.id}>
              <AgentServiceRow
                {...{ api, service }}
                onOpen={({ id }) => openConnect({ agent: id, onConnected: () => void reload() })}
              />
            </li>
          ))}
        </ul>
      )}
    </CommandSection>
  )
}
