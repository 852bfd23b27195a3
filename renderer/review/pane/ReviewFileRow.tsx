/*
 * Draws a changed file in two shapes: a full row with its git controls, counts and viewed tick,
 * and a small chip for the strip. Neither keeps state; a press hands the path or the file back to
 * the parent, which answers with new props. Both mark their opening button with `data-review-file`
 * and `aria-current`, which the key and focus handling of the pane searches for, so these must
 * stay on the button. Both are memoised, which helps only while the parent passes the same file
 * objects and callbacks.
 */
import { memo, type ReactNode } from 'react'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CheckIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import type { ReviewFile } from '#renderer/review/changes/types.ts'
import type { ReviewGit } from '#renderer/review/changes/useReviewGitStatus.ts'
import { ChangeKindBadge, changeKindLetter } from '#renderer/review/pieces/ChangeKindBadge.tsx'
import { DiffCounts } from '#renderer/shell/pieces/DiffCounts.tsx'
import { DiscardButton, GitStateWord, StageBox } from '#renderer/review/gitPanel/FileActions.tsx'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { fileKindIcon } from '#renderer/shell/pieces/fileKindIcon.ts'
import styles from './pane.module.css'

/**
 * What row and chip share. `selected` also makes the item the one Tab stop among its siblings; the
 * arrow keys reach the others.
 */
interface ItemProps {
  file: ReviewFile
  selected: boolean
  viewed: boolean
  onSelect(path: string): void
}

interface ReviewFileRowProps extends ItemProps {
  git: ReviewGit
  /** Whose panes the file opens in. */
  scope: string
  /** Most of the list isn't drawn, so each row says which one it is. */
  place: { top: number; at: number; of: number }
  /**
   * Gets the whole file, not only its path as `onSelect` does.
   */
  onView(file: ReviewFile): void
}

/**
 * "src/a/b.ts" gives "src/a". For "b.ts" the last slash is at -1, and without the 0 as lower bound
 * the slice would drop the final letter and give "b.t".
 */
export const folderOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')))

/** Where a file came from belongs to its name. */
export const fullName = ({ path, oldPath }: ReviewFile): string => (oldPath ? `${oldPath} → ${path}` : path)

/**
 * Has its own comparison because the list builds a new `place` for each drawing, which would
 * defeat the usual one. `at` isn't compared: rows are equally high, so it changes together with
 * `top`. A prop added later has to be named there too, or the row keeps showing its old value.
 */
export const ReviewFileRow = memo(
  function ReviewFileRow({
    file,
    selected,
    viewed,
    git,
    scope,
    place,
    onSelect,
    onView,
  }: ReviewFileRowProps): ReactNode {
    const { path } = file
    const Icon = fileKindIcon(path)
    // The tick and the discard button stand beside the opening button, so pressing them doesn't
    // open the file. State attributes are an empty string or undefined, as React leaves out an
    // undefined one altogether.
    return (
      <ActionContextMenu
        target={{ kind: 'file', path, scope, show: null }}
        name={translate('provenance.menu_file', { path })}
      >
        <li
          className={styles.file}
          style={{ translate: `0 ${place.top}px` }}
          aria-posinset={place.at}
          aria-setsize={place.of}
          data-selected={selected ? '' : undefined}
          data-viewed={viewed ? '' : undefined}
        >
          <StageBox git={git} path={path} icon={<Icon />} tabIndex={selected ? 0 : -1} />
          <button
            type="button"
            className={styles.open}
            title={fullName(file)}
            tabIndex={selected ? 0 : -1}
            aria-current={selected}
            data-review-file=""
            data-review-file-path={path}
            onClick={() => onSelect(path)}
          >
            <ChangeKindBadge letter={changeKindLetter(file)} />
            <span className={styles.name}>{fileBaseName(path)}</span>
            <span className={styles.folder}>{folderOf(path)}</span>
            <GitStateWord git={git} path={path} />
          </button>
          <DiscardButton git={git} path={path} tabIndex={selected ? 0 : -1} />
          <DiffCounts added={file.added} removed={file.removed} />
          {/* biome-ignore lint/a11y/useSemanticElements: drawn as a tick */}
          <button
            type="button"
            role="checkbox"
            className={styles.seen}
            tabIndex={selected ? 0 : -1}
            aria-checked={viewed}
            aria-label={translate('review.viewed_file', { path })}
            title={translate('review.viewed')}
            onClick={() => onView(file)}
          >
            <CheckIcon size={14} />
          </button>
        </li>
      </ActionContextMenu>
    )
  },
  (before, now) =>
    before.place.top === now.place.top &&
    before.place.of === now.place.of &&
    (['file', 'selected', 'viewed', 'git', 'scope', 'onSelect', 'onView'] as const).every(
      (name) => before[name] === now[name],
    ),
)

/**
 * The usual comparison of props is enough here, since a chip gets no `place`: it lies in the
 * normal flow of the strip.
 */
export const FileChip = memo(function FileChip({ file, selected, viewed, onSelect }: ItemProps): ReactNode {
  return (
    <button
      type="button"
      className={classes.leaf}
      data-ring="inside"
      title={fullName(file)}
      tabIndex={selected ? 0 : -1}
      aria-current={selected}
      data-review-file=""
      data-review-file-path={file.path}
      data-viewed={viewed ? '' : undefined}
      onClick={() => onSelect(file.path)}
    >
      <ChangeKindBadge letter={changeKindLetter(file)} />
      <span className={styles.name}>{fileBaseName(file.path)}</span>
      <DiffCounts added={file.added} removed={file.removed} />
      {viewed && <CheckIcon size={12} />}
    </button>
  )
})
