/*
 * Tells in one line who manages the chosen worktree, whether it is detached and whether it holds
 * changes. Preview decides between loading, nothing and a result, and Told puts the result into
 * words.
 */
import type { ReactNode } from 'react'
import type { WorktreePreview } from '#core/records/worktrees.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import styles from './existing.module.css'

/** What one would find in the worktree. It keeps its room, so that the buttons below stay where they are. */
export function Preview({ preview }: { preview: WorktreePreview | 'loading' | null }): ReactNode {
  // The element is there even when it is empty, so that screen readers already watch it when the
  // text arrives.
  return (
    <div className={styles.preview} aria-live="polite">
      {preview === 'loading' && <span data-preview-loading="">{translate('workspace.open.preview_loading')}</span>}
      {preview !== 'loading' && preview && <Told preview={preview} />}
    </div>
  )
}

function Told({ preview }: { preview: WorktreePreview }) {
  if (preview.kind === 'missing') return <span>{translate('workspace.open.worktree_missing')}</span>
  // Nothing could be learned, so nothing is claimed; unlike a missing folder, this doesn't block
  // opening.
  if (preview.kind === 'unavailable') return null
  const { managed, detached, counts } = preview
  // One untracked file is enough to count as changed.
  const isClean = counts.staged + counts.unstaged + counts.untracked === 0
  // The middle entry is false for a worktree on a branch and is filtered out before joining, so no
  // empty place is left between the dots.
  const told = [
    translate(managed ? 'workspace.open.owner_managed' : 'workspace.open.owner_external'),
    detached && translate('workspace.open.detached'),
    isClean ? translate('workspace.open.preview_clean') : translate('workspace.open.preview_dirty', counts),
  ]
  return (
    <span data-preview-ready="" data-preview-owner={managed ? 'managed' : 'external'}>
      {told.filter(Boolean).join(' · ')}
      <small>{translate('workspace.open.setup_off')}</small>
    </span>
  )
}
