/** Everything about one agent. */
import { type ReactElement, type ReactNode, useMemo } from 'react'
import { AgentExecutionFacts, hasOwnExecution } from '#renderer/content/execution/ExecutionFacts.tsx'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { AgentMessageRow, AgentView, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { AgentAvatar, AgentName, MarkStatusLine } from '#renderer/transcript/marks/marks.tsx'
import styles from './agents.module.css'
import { MemberOutput } from './MemberOutput.tsx'
import { AgentSteps, ChangedFilesList, isAgentLive } from './pieces.tsx'
import { CrewAssignment } from './slots.ts'

/**
 * With a trigger the dialog brings its own opening element, as the rollup's pills do; without one
 * the caller opens it by setting open, as the overview row does.
 */
export interface AgentDetailSheetProps {
  agent: AgentView
  startedBy: string | null
  commands: ThreadCommands
  open: boolean
  onOpenChange(open: boolean): void
  trigger?: ReactElement
}

/**
 * Details is mounted while open is true and not before, so following the transcript and asking for
 * the output begin with the opening and end with the closing. Whether it is open is the caller's
 * state. An absent trigger is left out of the props instead of being passed as undefined.
 */
export function AgentDetailSheet({ trigger, open, onOpenChange, ...details }: AgentDetailSheetProps): ReactNode {
  useLocale()
  return (
    <ModalDialog
      wide
      title={details.agent.heading}
      closeLabel={translate('action.close')}
      {...{ open, onOpenChange, ...(trigger && { trigger }) }}
    >
      {open && <Details {...details} />}
    </ModalDialog>
  )
}

/** What it has said in the transcript, followed only while somebody reads it. */
function useSaid({ key }: AgentView): readonly AgentMessageRow[] {
  // Selects the whole list and leaves the filtering to the memo below: a filter in here would give
  // a new array at each call.
  const rows = useConversationPart(({ view }) => view.transcript)
  // No rows yet counts as an empty transcript. The result keeps the order of the transcript.
  return useMemo(
    () => (rows ?? []).filter((row): row is AgentMessageRow => row.kind === 'agent_message' && row.agent.key === key),
    [rows, key],
  )
}

function Details({ agent, startedBy, commands }: Pick<AgentDetailSheetProps, 'agent' | 'startedBy' | 'commands'>) {
  const said = useSaid(agent)
  const { key, state, mark, caption, branch, steps, runId, result, usageText } = agent
  // The agent's own origin wins over the one handed in. With neither, the line under the name is
  // left out.
  const started = agent.startedFrom ?? startedBy
  // The mark of its picture says it already.
  const isQuiet = state === 'running' || state === 'ready'
  // The key of MemberOutput holds the state as well as the run id. When a run goes from running to
  // ready, the new key mounts it afresh and it asks again; its effect depends on commands and
  // runId alone and would keep the earlier answer.
  return (
    <div className={styles.details} data-agent-detail={key}>
      <div className={styles.who}>
        <AgentAvatar agent={agent} size={40} />
        <p>
          <strong dir="auto">
            <AgentName agent={agent} />
          </strong>
          {started && <small>{started}</small>}
        </p>
        <MarkStatusLine mark={mark} word={caption} className={isQuiet ? 'unseen' : ''} multiline />
      </div>
      <CrewAssignment agent={agent} />
      {branch && (
        <p className={styles.branch}>
          {translate('copy.branch')} <code>{branch}</code>
        </p>
      )}
      {(agent.execution || hasOwnExecution(agent)) && <AgentExecutionFacts agent={agent} />}
      <AgentSteps steps={steps} live={isAgentLive(agent)} />
      {said.map(({ id, text }) => (
        <MarkdownView key={id} text={text} />
      ))}
      {runId && <MemberOutput key={`${runId} ${state}`} commands={commands} runId={runId} />}
      {result?.changed && <ChangedFilesList changed={result.changed} />}
      {usageText && <small>{usageText}</small>}
    </div>
  )
}
