/*
 * Draws the letter and tone of a file's change, or the icon of its kind when gitStatusBadge gives
 * no badge.
 */
import type { ReactNode } from 'react'
import { ChangeKindBadge } from '#renderer/review/pieces/ChangeKindBadge.tsx'
import { fileKindIcon } from '#renderer/shell/pieces/fileKindIcon.ts'
import { gitStatusBadge } from './badge.ts'
import type { FileMarks } from './useFileMarks.ts'

/** A file that has changed shows its letter in place of its icon. */
export function FileMark({ path, marks }: { path: string; marks: FileMarks }): ReactNode {
  // Either lookup may give undefined; the icon is shown if both do.
  const badge = gitStatusBadge(marks.git.get(path), marks.changed.get(path))
  const Icon = fileKindIcon(path)
  if (!badge) return <Icon />
  return (
    <span data-file-status={badge.code} data-tone={badge.tone}>
      <ChangeKindBadge letter={badge.code} />
    </span>
  )
}
