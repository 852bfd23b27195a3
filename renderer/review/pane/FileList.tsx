/** The changed files. Of a long list only the rows in sight are drawn. */
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import type { ReviewFile } from '#renderer/review/changes/types.ts'
import type { ReviewGit } from '#renderer/review/changes/useReviewGitStatus.ts'
import { useScopeKey } from '#renderer/review/pieces/useScopeKey.ts'
import { FileChip, ReviewFileRow } from './ReviewFileRow.tsx'
import styles from './pane.module.css'
import type { Viewed } from './viewed.ts'

/**
 * Props of both shapes of the list, so that `Review` can swap one for the other. `path` is the
 * open file; it may be null or missing from `files`, and each shape deals with that in its own
 * way.
 */
export interface FileListProps {
  files: readonly ReviewFile[]
  path: string | null
  viewed: Viewed
  git: ReviewGit
  onSelect(path: string): void
}

/** In px, as `--size-control` has it. */
const rowHeight = 28

/** The arrow keys go from file to file and open each, as in any list. The first one follows the last. */
function useFileKeys({ files, path, onSelect }: FileListProps, list: RefObject<HTMLElement | null>, across: boolean) {
  // Set by a key press and used up after the next drawing. A click on a file leaves it false, so
  // only the keys move the focus. As a ref it causes no drawing of its own.
  const takesFocus = useRef(false)
  // Runs after every drawing, as the new selection comes back through the props. The frame gives
  // the list time to scroll and draw the row. If another drawing comes first, the frame is
  // cancelled, but the flag is cleared only inside it, so the next run tries again.
  useEffect(() => {
    if (!takesFocus.current) return
    const frame = requestAnimationFrame(() => {
      takesFocus.current = false
      list.current?.querySelector<HTMLElement>('[data-review-file][tabindex="0"]')?.focus()
    })
    return () => cancelAnimationFrame(frame)
  })
  return (event: KeyboardEvent) => {
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    // The tick and the other controls of a row stand beside the opening button, not inside it, so
    // arrow keys pressed on them are left alone.
    const isFile = (event.target as Element).closest('[data-review-file]')
    const at = files.findIndex((file) => file.path === path)
    // With 5 files, down from the last gives (4 + 1) % 5 = 0, and up from the first gives (0 - 1 +
    // 5) % 5 = 4. The added length matters: in JavaScript, -1 % 5 stays -1.
    const steps: Record<string, number> = {
      [across ? 'ArrowRight' : 'ArrowDown']: (at + 1) % files.length,
      [across ? 'ArrowLeft' : 'ArrowUp']: (at - 1 + files.length) % files.length,
      Home: 0,
      End: files.length - 1,
    }
    const to = steps[event.key]
    if (!isFile || to === undefined) return
    event.preventDefault()
    takesFocus.current = true
    onSelect(files[to]!.path)
  }
}

export function FileList(props: FileListProps): ReactNode {
  const { files, path, viewed, git, onSelect } = props
  const list = useRef<HTMLUListElement>(null)
  const at = files.findIndex((file) => file.path === path)
  // The range must hold the open row even when it is out of sight: with row 3 open and rows 32 to
  // 68 drawn, the result is 3, 32 … 68. The set drops a row that is already in range, and sorting
  // keeps the page in list order. Until the list is measured, it counts as 12 * 28 = 336 px high,
  // so the first drawing has rows.
  const rows = useVirtualizer({
    count: files.length,
    getScrollElement: () => list.current,
    // Nothing measures the rows afterwards, so this has to be their real height: the row at index
    // 10 is put at 280 px.
    estimateSize: () => rowHeight,
    getItemKey: (at) => files[at]!.path,
    overscan: 8,
    // Tab comes to the open one, wherever the list is scrolled.
    rangeExtractor: (range) => [...new Set([...defaultRangeExtractor(range), Math.max(0, at)])].sort((a, b) => a - b),
    initialRect: { width: 0, height: 12 * rowHeight },
    useFlushSync: true,
  })
  const onKeyDown = useFileKeys(props, list, false)
  const scope = useScopeKey()
  // Also follows the open file when others appear above it and its index changes. "auto" leaves
  // the list still if the row is already in sight.
  useEffect(() => {
    if (at >= 0) rows.scrollToIndex(at, { align: 'auto' })
  }, [rows, at])

  // The rows are shifted to their places by `top`, so the hidden first item alone gives the list
  // its full scroll height.
  return (
    <ul ref={list} className={`scroll ${styles.files}`} aria-label={translate('review.files')} onKeyDown={onKeyDown}>
      <li aria-hidden style={{ height: rows.getTotalSize() }} />
      {rows.getVirtualItems().map(({ index, start, key }) => (
        <ReviewFileRow
          key={key}
          file={files[index]!}
          git={git}
          scope={scope}
          selected={index === at}
          viewed={viewed.isViewed(files[index]!)}
          place={{ top: start, at: index + 1, of: files.length }}
          onSelect={onSelect}
          onView={viewed.toggle}
        />
      ))}
    </ul>
  )
}

/** So many stand on either side of the open one. */
const around = 15

/** The list in one line, to leave more room for the changes. */
export function FileStrip(props: FileListProps): ReactNode {
  const { files, path, viewed, onSelect } = props
  const strip = useRef<HTMLDivElement>(null)
  const onKeyDown = useFileKeys(props, strip, true)
  // Unlike the full list, the strip falls back to the first file when `path` isn't found, and
  // marks that chip as open. The chips are cut around this index: at 20 it draws 5 to 35, at 3 it
  // draws 0 to 18.
  const at = Math.max(
    0,
    files.findIndex((file) => file.path === path),
  )
  useEffect(() => {
    const chip = strip.current?.querySelector('[aria-current="true"]')
    if (path) chip?.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' })
  }, [path])
  return (
    <div
      ref={strip}
      role="toolbar"
      className={`${classes.leaves} ${styles.strip}`}
      aria-label={translate('review.files')}
      onKeyDown={onKeyDown}
    >
      {files.slice(Math.max(0, at - around), at + around + 1).map((file) => (
        <FileChip
          key={file.path}
          file={file}
          selected={file.path === files[at]?.path}
          viewed={viewed.isViewed(file)}
          onSelect={onSelect}
        />
      ))}
    </div>
  )
}
