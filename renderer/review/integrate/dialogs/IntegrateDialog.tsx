/*
 * Picks the dialog for the step that is open, and gives it the panel's data with the work derived
 * from the same data. The commit kinds get the newest data at each render, the others what was
 * seen when the step was opened.
 */
import type { ReactNode } from 'react'
import { workOf } from '#renderer/review/integrate/facts.ts'
import type { Home } from '#renderer/review/integrate/useHome.ts'
import type { Steps } from '#renderer/review/integrate/useSteps.ts'
import { CommitDialog } from './CommitDialog.tsx'
import { BringBackDialog, MergeDialog } from './MergeDialogs.tsx'
import { ArchiveDialog, RunDialog } from './ScriptDialogs.tsx'
import { PullDialog, PushDialog } from './SendDialogs.tsx'

const dialogs = {
  ...{ push: PushDialog, pr: PullDialog, merge: MergeDialog },
  ...{ bring_back: BringBackDialog, run: RunDialog, archive: ArchiveDialog },
}

/** The step that the person is asked about. */
export function IntegrateDialog({ home, steps }: { home: Home; steps: Steps }): ReactNode {
  const { open } = steps
  if (!open) return null
  const { kind, seen } = open
  if (kind === 'commit' || kind === 'commit_push' || kind === 'commit_push_pr') {
    // Its lists follow the folder, and what they show is what is committed.
    const now = home.data ?? seen
    return <CommitDialog {...{ home, steps, kind }} seen={now} work={workOf(now)} />
  }
  // The commit kinds have returned above, so the type of kind is narrowed to the keys of dialogs.
  // A new kind of step needs an entry there.
  const Dialog = dialogs[kind]
  return <Dialog {...{ home, steps, seen }} work={workOf(seen)} />
}
