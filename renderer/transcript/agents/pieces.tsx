/** What an agent has done: its steps, and the files that it has changed. */
import type { ReactNode } from 'react'
import { LIVE_AGENT_STATES } from '#renderer/foundation/persona/look.ts'
import { formatDuration } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AgentView, ChangesSummary } from '#renderer/foundation/thread/types.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { DiffCounts } from '#renderer/shell/pieces/DiffCounts.tsx'
import styles from './agents.module.css'

/**
 * Asks only for `state`, so anything that carries an agent's state can be tested.
 */
export const isAgentLive = ({ state }: Pick<AgentView, 'state'>) => LIVE_AGENT_STATES.has(state)

/**
 * `live` speaks of the agent, not of the step. A step still marked `running` after its agent has
 * ended gets the checked mark, so no row seems to go on for ever. The index as key holds only
 * while steps are appended; removing or reordering them would tie rows to the wrong steps. A
 * duration of 0 is still shown, and only null leaves the time out.
 */
export function AgentSteps({ steps, live }: { steps: AgentView['steps']; live: boolean }): ReactNode {
  if (steps.length === 0) return null
  return (
    <ol className={styles.steps}>
      {steps.map(({ text, state, durationMs }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: steps are only added
        <li key={at} data-state={state}>
          {state === 'running' && live ? (
            <StatusLine state="running" word={translate('state.running')} markOnly size={12} />
          ) : (
            <StatusLine state="ready" word={translate('work.task_checked')} markOnly size={12} />
          )}
          <span dir="auto" className="cut">
            {text}
          </span>
          {durationMs !== null && <time>{formatDuration(durationMs)}</time>}
        </li>
      ))}
    </ol>
  )
}

/**
 * Paths serve as keys, so a file may appear only once in `files`. Counts that are left out become
 * null before they reach `DiffCounts`.
 */
export const ChangedFilesList = ({ changed }: { changed: ChangesSummary }): ReactNode => (
  <div className={styles.changed}>
    <p>{changed.text}</p>
    <ul>
      {changed.files.map(({ path, added = null, removed = null }) => (
        <li key={path}>
          <bdi className="cut" title={path}>
            {path}
          </bdi>
          <DiffCounts added={added} removed={removed} />
        </li>
      ))}
    </ul>
  </div>
)
