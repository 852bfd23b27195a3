/*
 * Shows an agent as a row that opens its details, with at most one remedy beside it and a button
 * that checks it. A check can end in models, a note or a refusal. Models reach the row through the
 * option cache, and a refusal is passed to the setup helpers, which may turn it into a command to
 * copy. The row itself keeps no state; its hooks do.
 */
import type { ReactNode } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import styles from '#renderer/connect/connect.module.css'
import { Row } from '#renderer/connect/rows.tsx'
import {
  cachedAgentModels,
  cachedThoughtLevels,
  useAgentOptionsVersion,
} from '#renderer/foundation/engine/agentOptions.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { AgentMark } from './AgentMark.tsx'
import { CopyCommand } from './CopyCommand.tsx'
import { agentModelsSummary, agentRowLine } from './lines.ts'
import { copySetupCommand, primarySetupAction } from './setup.ts'
import { useAgentCheck } from './useAgentCheck.ts'
import { useSetupActionRunner } from './useSetupActionRunner.ts'

interface AgentServiceRowProps {
  api: HostApi
  service: ExternalAgent
  /** The computer that it is on, where there are several. */
  place?: string
  /** Where it would work; else the window's folder. */
  cwd?: string | null
  onOpen(service: ExternalAgent): void
}

/** An agent as one of the things that are set up here. */
export function AgentServiceRow({ api, service, place, cwd, onOpen }: AgentServiceRowProps): ReactNode {
  // Called only to render again when cached options change. Without it a finished check could
  // leave the old summary and the old word on the button.
  useAgentOptionsVersion()
  const { id, name, found, runnable, transport } = service
  const run = useSetupActionRunner(api)
  const { check, isChecking, note, refusal } = useAgentCheck(api, service, cwd)
  const models = cachedAgentModels(id)
  const summary = agentModelsSummary(models, cachedThoughtLevels(id, models?.current))
  // The refusal of the last check counts here too: one that says to run `codex login` first gives
  // a button that copies `codex login`.
  const copied = copySetupCommand(service, refusal)
  // A command to copy rules out the setup action, so the row never offers two remedies at once.
  const action = copied ? null : primarySetupAction(service, api.terminal !== undefined)
  // The summary is added only when there is one, as in 'v1.2.0 · Model A'. Its data attributes
  // hold the number of choices and the current model.
  const line = (
    <>
      {agentRowLine(service, place)}
      {summary && (
        <span data-service-models={models?.choices.length} data-service-default-model={models?.current}>
          {` · ${summary}`}
        </span>
      )}
    </>
  )
  // Models in the cache mean the agent has answered before, so the same button then says Refresh
  // instead of Check.
  const checkWord = translate(models ? 'command.refresh' : 'setup.guide.check')

  // Checking needs an agent that is both found and runnable. The ready mark is held to more: it
  // also goes away while there is a command to copy, so a refused agent isn't shown as ready.
  return (
    <div
      className={styles.service}
      data-service={id}
      data-found={found ? '' : undefined}
      data-service-transport={transport}
    >
      <Row
        data-service-open={id}
        mark={<AgentMark service={service} />}
        name={name}
        line={line}
        onClick={() => onOpen(service)}
      />
      {copied && <CopyCommand setup={copied} name={name} />}
      {action && (
        <Button
          data-size="compact"
          title={action.command}
          aria-label={`${translate(action.label)} – ${name}`}
          data-service-action={action.key}
          onClick={() => void run(action)}
        >
          {translate(action.label)}
        </Button>
      )}
      {found && runnable && (
        <>
          {!copied && (
            <span data-service-found="">
              <StatusLine markOnly state="ready" word={translate('connect.service.found_plain')} />
            </span>
          )}
          <Button
            variant="ghost"
            data-size="compact"
            aria-label={`${checkWord} – ${name}`}
            data-service-check={id}
            loading={isChecking}
            onClick={check}
          >
            {checkWord}
          </Button>
        </>
      )}
      {note && (
        <p role="status" className={styles.note} data-service-probe-error={id}>
          {'key' in note ? translate(note.key) : note.text}
        </p>
      )}
    </div>
  )
}
