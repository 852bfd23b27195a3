import { type CSSProperties, memo, type ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ChevronDownIcon, ChevronRightIcon, FolderIcon } from '#renderer/kit/icons/icons.ts'
import { FileMark } from '#renderer/panes/files/FileMark.tsx'
import styles from '#renderer/panes/files/files.module.css'
import type { FileMarks } from '#renderer/panes/files/useFileMarks.ts'
import { DiffCounts } from '#renderer/shell/pieces/DiffCounts.tsx'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { clearWorkspaceFileDrag, setWorkspaceFileDrag } from '#renderer/transcript/setup/workspaceFileDrag.ts'
import { type FileEntry, folderOf } from './listing.ts'
import type { EntryRow, StatusRow } from './rows.ts'

/** Most of the tree isn't drawn, so each row says where it stands. */
const placed = (level: number, top: number) => ({ '--level': level, translate: `0 ${top}px` }) as CSSProperties

interface TreeRowProps {
  row: EntryRow
  /**
   * Distance in px from the start of the scrolled content, worked out by the list that draws the
   * row.
   */
  top: number
  /** Undefined for a file. */
  isOpen: boolean | undefined
  /**
   * False leaves `aria-busy` out altogether instead of writing it as "false".
   */
  isLoading: boolean
  isSelected: boolean
  /** Tab leads to this row. */
  isStop: boolean
  /**
   * Set for a flat list, where files of one name from different folders must be told apart.
   */
  showsFolder: boolean
  marks: FileMarks
  scope: string
  onFocus(path: string): void
  onPress(entry: FileEntry): void
  onShowChanges(path: string): void
}

/**
 * `memo` compares props by identity, so `row`, `marks` and the handlers have to stay the same
 * objects between draws, or the row is drawn again with each scroll.
 */
export const TreeRow = memo(function TreeRow(props: TreeRowProps): ReactNode {
  const { row, top, isOpen, isLoading, isSelected, isStop, showsFolder, marks, scope } = props
  // `at` and `of` count the whole folder; a screen reader can't count the siblings itself while
  // some aren't drawn.
  const { entry, level, at, of } = row
  // A folder's path gets a closing "/" for the menu alone: `src` goes there as `src/`, while the
  // handlers and `data-file-path` keep `src`.
  const { path, name, dir } = entry
  const change = marks.changed.get(path)
  // Without a recorded change the menu gets null here, and the counts at the end of the row are
  // left out too.
  const show = change ? () => props.onShowChanges(path) : null
  return (
    <ActionContextMenu
      target={{ kind: 'file', path: dir ? `${path}/` : path, scope, show }}
      name={translate('provenance.menu_file', { path })}
    >
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the tree hears the keys of all rows */}
      <div
        role="treeitem"
        className={styles.entry}
        style={placed(level, top)}
        tabIndex={isStop ? 0 : -1}
        title={path}
        aria-level={level}
        aria-posinset={at}
        aria-setsize={of}
        aria-expanded={isOpen}
        aria-selected={isSelected}
        aria-busy={isLoading || undefined}
        data-file-path={path}
        draggable={!dir}
        onFocus={() => props.onFocus(path)}
        onClick={() => props.onPress(entry)}
        onDragStart={(event) => setWorkspaceFileDrag(event.dataTransfer, scope, path)}
        onDragEnd={clearWorkspaceFileDrag}
      >
        {isOpen !== undefined && (isOpen ? <ChevronDownIcon size={12} /> : <ChevronRightIcon size={12} />)}
        <span className={styles.open}>
          {dir ? <FolderIcon /> : <FileMark path={path} marks={marks} />}
          <span className={styles.name}>{name}</span>
          {showsFolder && <span className={styles.folder}>{folderOf(path)}</span>}
        </span>
        {change && <DiffCounts added={change.added} removed={change.removed} />}
      </div>
    </ActionContextMenu>
  )
})

interface FolderStatusProps {
  row: StatusRow
  top: number
  onRetry(folder: string): void
}

/** A folder that loads, failed or is empty says so in the place of its first file. */
export function FolderStatus({ row: { folder, status, level }, top, onRetry }: FolderStatusProps): ReactNode {
  // The status is part of the text's key, as in `files.subfolder_failed`, so a further status
  // needs a text of its own.
  return (
    <div role="none" className={styles.instead} style={placed(level, top)} data-folder-status={status}>
      {translate(`files.subfolder_${status}`)}
      {status === 'failed' && (
        <button type="button" className={styles.retry} onClick={() => onRetry(folder)}>
          {translate('action.try_again')}
        </button>
      )}
    </div>
  )
}
