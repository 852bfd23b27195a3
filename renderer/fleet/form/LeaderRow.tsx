/*
 * Lets the person pick the conversation to which a new mission's agents will belong. The rows on
 * offer are those whose workspace has the same repository root as the form's own, after they have
 * gone through summarizeWorkerRows. The choice itself is held by the caller: null means a new
 * conversation, which the menu knows as the empty string, so it is translated on the way in and
 * back again on change.
 */
import type { ReactNode } from 'react'
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import { summarizeWorkerRows } from '#renderer/foundation/state/workers/boards.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { SelectButton } from '#renderer/shell/pieces/OptionMenu.tsx'
import styles from './form.module.css'

interface LeaderRowProps {
  workspace: string
  leaders: readonly WorkerRow[]
  value: string | null
  disabled: boolean
  onChange(id: string | null): void
}

/** In which conversation its agents ask, and report: a new one, unless the person chooses one that works here. */
export function LeaderRow({ workspace, leaders, value, disabled, onChange }: LeaderRowProps): ReactNode {
  const repository = worktreeRepoRoot(workspace)
  const here = summarizeWorkerRows(leaders).workers.filter((row) => worktreeRepoRoot(row.workspace) === repository)
  // Without a match the new session would be the one option left, so there is nothing to choose.
  if (here.length === 0) return null
  const label = translate('work.coordinator.title')
  return (
    <div className={styles.leader}>
      <span aria-hidden>{label}</span>
      <SelectButton
        label={label}
        value={value ?? ''}
        options={[
          { value: '', label: translate('nav.new_session') },
          ...here.map(({ id, title }) => ({ value: id, label: title })),
        ]}
        disabled={disabled}
        onChange={(id) => onChange(id || null)}
      />
    </div>
  )
}
