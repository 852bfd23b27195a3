/** The rows of the tree. However large a folder is, only those in sight are drawn. */
import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual'
import { type KeyboardEvent, type ReactNode, useCallback, useLayoutEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import styles from '#renderer/panes/files/files.module.css'
import type { FileMarks } from '#renderer/panes/files/useFileMarks.ts'
import { useOpenReviewAt } from '#renderer/review/openReview.ts'
import { openFileInEditor, useWorkPane } from '#renderer/shell/stores/workPane.ts'
import type { FileTree } from './fileTree.ts'
import type { FileEntry } from './listing.ts'
import { isEntryRow, pathOfRow, type TreeRow as Row } from './rows.ts'
import { FolderStatus, TreeRow } from './TreeRow.tsx'
import { hearTreeKey } from './treeKeys.ts'

interface TreeViewProps {
  tree: FileTree
  /**
   * Entries and status rows mixed, in drawing order. `selected`, `stop` and the virtualizer's
   * indexes all count in this array.
   */
  rows: readonly Row[]
  label: string
  /** Files from anywhere, each with its folder. */
  isFlat: boolean
  marks: FileMarks
  scope: string
}

/** In px, as `--size-control` has it. */
const rowHeight = 28

/**
 * Picks one selected row and one that Tab leads to, lets the virtualizer choose which rows to draw
 * around the scroll position, and after each commit puts the keyboard back where it belongs.
 */
export function TreeView({ tree, rows, label, isFlat, marks, scope }: TreeViewProps): ReactNode {
  const { listings, open, focused, takesFocus } = useStore(tree.store)
  const list = useRef<HTMLDivElement>(null)
  const edited = useWorkPane(({ editorPath, editorTarget }) => (editorTarget === scope ? editorPath : null))
  // Gives -1 for null or a path without a row. Status rows are passed over, since they carry the
  // path of their folder.
  const indexOf = (path: string | null) => rows.findIndex((row) => isEntryRow(row) && row.entry.path === path)
  // A focused row that a filter has hidden gives way to the edited file, if that has a row.
  const selected = focused !== null && indexOf(focused) >= 0 ? indexOf(focused) : indexOf(edited)
  // With nothing selected, Tab leads to the first entry; -1 is left for a list without entries.
  const stop = selected >= 0 ? selected : rows.findIndex(isEntryRow)

  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => list.current,
    // Rows aren't measured, so this is their final height: row 10 starts at 280 px. The styles
    // have to agree with it.
    estimateSize: () => rowHeight,
    // An open folder and its status row share a path. The leading boolean keeps their keys apart,
    // as in `true src` and `false src`.
    getItemKey: (at) => `${isEntryRow(rows[at])} ${pathOfRow(rows[at]!)}`,
    overscan: 8,
    initialRect: { width: 0, height: 20 * rowHeight },
    useFlushSync: true,
    // The row that has the keyboard stays, however far one scrolls away from it.
    rangeExtractor: useCallback(
      (range: Range) => [...new Set([...defaultRangeExtractor(range), ...(stop < 0 ? [] : [stop])])].sort(byNumber),
      [stop],
    ),
  })

  // A ref, because a change of it need not draw anything; the effect below reads it after the next
  // commit.
  const hadFocus = useRef(false)
  // Has no dependency list on purpose: a row asked to take focus may appear only some commits
  // later, once its folder is listed.
  useLayoutEffect(() => {
    // The tree had the keyboard, yet the page's focus has fallen back to the body, as happens when
    // the focused row is removed.
    const isLost = hadFocus.current && document.activeElement === document.body
    // Comparing with the focused path's own index rules out the edited file, which `selected` may
    // have fallen back to.
    const isThere = takesFocus && selected >= 0 && selected === indexOf(focused)
    if (!isLost && !isThere) return
    // Scrolls first and then focuses without scrolling, so the virtualizer alone moves the list.
    // The row can be found because the range always includes `stop`.
    virtual.scrollToIndex(stop, { align: 'auto' })
    list.current?.querySelector<HTMLElement>('[role="treeitem"][tabindex="0"]')?.focus({ preventScroll: true })
    // One that had it already hears nothing.
    if (isThere) tree.focus(focused!)
  })

  const openPane = useOpenPane()
  // Keeps its identity between draws, so the memoized rows aren't drawn again on its account.
  const onPress = useCallback(
    ({ path, dir }: FileEntry) => (dir ? tree.toggle(path) : openFileInEditor(openPane, path, scope)),
    [tree, openPane, scope],
  )
  // The ref holds the newest opener while `onShowChanges` stays one function for good, which
  // spares the rows a redraw.
  const openReviewAt = useRef<(path: string) => void>(null)
  openReviewAt.current = useOpenReviewAt()
  const onShowChanges = useCallback((path: string) => openReviewAt.current?.(path), [])

  const onKeyDown = (event: KeyboardEvent) => hearTreeKey(event, { tree, rows, open, press: onPress })
  return (
    <div
      ref={list}
      role="tree"
      aria-label={label}
      className={`scroll ${styles.tree}`}
      onKeyDown={onKeyDown}
      onFocus={() => (hadFocus.current = true)}
      onBlur={() => (hadFocus.current = false)}
    >
      <div aria-hidden style={{ height: virtual.getTotalSize() }} />
      {virtual.getVirtualItems().map(({ index, start, key }) => {
        const row = rows[index]!
        if (!isEntryRow(row)) return <FolderStatus key={key} row={row} top={start} onRetry={tree.load} />
        const { path, dir } = row.entry
        return (
          <TreeRow
            key={key}
            row={row}
            top={start}
            isOpen={dir ? open.has(path) : undefined}
            isLoading={open.has(path) && listings.get(path) === 'loading'}
            isSelected={index === selected}
            isStop={index === stop}
            showsFolder={isFlat}
            marks={marks}
            scope={scope}
            onFocus={tree.focus}
            onPress={onPress}
            onShowChanges={onShowChanges}
          />
        )
      })}
    </div>
  )
}

/**
 * Without it `sort` compares as text and puts 10 before 9, and the added `stop` row would break
 * the order of the range.
 */
const byNumber = (one: number, other: number) => one - other
