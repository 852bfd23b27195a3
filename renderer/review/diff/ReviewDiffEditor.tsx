/** What has changed in a file, to read and to comment on. */
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { announce } from '#renderer/kit/core/page/announce.ts'
import { PlusIcon } from '#renderer/kit/icons/icons.ts'
import { setProvenanceSpot } from '#renderer/review/provenanceSpot.ts'
import type { FileComments } from '#renderer/review/comments/types.ts'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import type { ActionTarget } from '#renderer/shell/actions/types.ts'
import { CommentComposer } from './CommentComposer.tsx'
import { commentRange } from './commentRange.ts'
import styles from './diff.module.css'
import type { CommentMark } from './diffLines.ts'
import type { DiffView } from './diffView.ts'
import type { DiffRow } from './rows.ts'
import { type DiffViewOptions, useDiffView } from './useDiffView.ts'
import { useRested } from './useRested.ts'

const LineOriginCard = lazyPart(
  async () => (await import('#renderer/review/provenance/LineOriginCard.tsx')).LineOriginCard,
)

export interface ReviewDiffEditorProps extends DiffViewOptions {
  /** The file is on this computer. */
  local: boolean
  comments: FileComments
  /** The cursor stands in another change, counted from 1. */
  onHunk(hunk: number): void
}

export function ReviewDiffEditor(props: ReviewDiffEditorProps): ReactNode {
  useLocale()
  const { docs, path, local, comments } = props
  const frame = useRef<HTMLDivElement>(null)
  // `showRemark`, `onCursor` and `place` are declared further down and read `view`, `range` and
  // `endLine`, which have no value yet at this point. They may be handed on here, but not called
  // during the render.
  const room = useRoom(frame, showRemark)
  const view = useDiffView(frame, props, onCursor, place)
  /** The line under the pointer; the one with the cursor when it is elsewhere. */
  const [pointed, setPointed] = useState<DiffRow | null>(null)
  const [cursor, setCursor] = useState<DiffRow | null>(null)
  const button = useRef<HTMLSpanElement>(null)
  // The row that the context menu is about: the cursor's, until a right click names another. A
  // ref, as nothing that is drawn depends on it.
  const menuRow = useRef<DiffRow | null>(null)

  // The pointer's row goes before the cursor's. Either may have been kept from a view that is
  // gone, and `has` passes over a row that the present one doesn't hold.
  const near = [pointed, cursor].find((row) => row && view?.has(row))
  // Null hides the button: while there is no view, nowhere to queue, a comment already begun, or
  // no line with a number in the new file.
  const range = view && comments.queue && !comments.begun ? commentRange(view, path, near) : null

  function onCursor(view: DiffView) {
    const row = view.cursorRow()
    menuRow.current = row
    // Moving the cursor takes the button away from the pointer's line until the pointer moves
    // again.
    setPointed(null)
    setCursor(row)
    const line = row && view.numberOf(row)
    const hunk = row ? hunkAt(docs, row) : 0
    if (hunk > 0) props.onHunk(hunk)
    // A removed line has no number in the new file, so the spot is cleared there.
    setProvenanceSpot(frame, row && line ? { path, line, text: row.text, local } : null)
    // `cursor` is still the row of the last render, since `setCursor` shows only in the next one.
    // A selection that changes within one line is therefore not read out again.
    if (view.main.hasFocus && row && row !== cursor) view.announce(spoken(view, row, comments))
  }

  /** The button stands beside its line, wherever that is scrolled. */
  function place() {
    if (!view || !button.current || !range || !frame.current) return
    // Measured from the frame, which the button is placed in. With the frame's top at 100 and its
    // height 600, a line at 690 gives 590; that is past 580, so the button hides instead of
    // hanging over the lower edge.
    const own = frame.current.getBoundingClientRect()
    const top = view.topOf(range.last) - own.top
    const left = view.main.dom.getBoundingClientRect().left - own.left
    button.current.style.translate = `${left}px ${top}px`
    button.current.hidden = top < -4 || top > own.height - 20
  }
  // Without dependencies it runs after every render and before the paint, so the button isn't seen
  // at the place of an earlier line.
  useLayoutEffect(place)

  useEffect(() => () => setProvenanceSpot(frame, null), [])
  useComments(view, comments)
  const rested = useRested(local)

  const { begun, begin, drop, queue } = comments
  const [isNew, setNew] = useState(false)
  // `last` only places the button and is left out of the comment. Once `begin` has stored it,
  // `begun` comes back through the props: the button goes and the composer is drawn into `room`.
  function write({ last, ...about }: NonNullable<typeof range>) {
    setNew(true)
    begin({ ...about, text: '', around: view?.around(about) })
  }
  // What is being written stays when the file is another meanwhile.
  const endLine = begun?.endLine ?? null
  // Depends on the line and not on `begun`, which is a new object with each letter typed. A new
  // view gets the same element again, under the line with that number or the last one shown before
  // it.
  useEffect(() => {
    view?.remark(endLine === null ? null : room, endLine === null ? null : view.rowOfNumber(endLine))
  }, [view, endLine, room])
  function showRemark() {
    const row = endLine === null ? null : view?.rowOfNumber(endLine)
    if (row) view?.reveal(row, false)
  }
  // The field that has the focus goes away with the comment. The focus is therefore handed to the
  // comment's line, or to the editor if no such line is shown.
  function endWriting(end: () => void) {
    // Who wants it back goes on writing.
    setNew(true)
    const row = endLine === null ? null : view?.rowOfNumber(endLine)
    end()
    // One goes on reading where one has written, whatever line the cursor was on.
    if (row) view?.reveal(row, true, 'nearest')
    else view?.main.focus()
  }

  const target = (): ActionTarget<'code'> => {
    const row = menuRow.current
    const line = (row && view?.numberOf(row)) ?? null
    // `hunkAt` counts from 1 and the list from 0: the third change is index 2. Above the first
    // change it gives 0, and the first one's patch is taken.
    const patch = row ? (docs.hunks[Math.max(0, hunkAt(docs, row) - 1)]?.patch ?? null) : null
    return { kind: 'code', path, line, text: row?.text ?? '', selection: view?.selectedText() ?? '', patch, local }
  }

  const isRange = range && range.startLine !== range.endLine
  return (
    <ActionContextMenu target={target} name={translate('provenance.menu_line', { path })}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only listens where the pointer is */}
      <div
        ref={frame}
        className={styles.frame}
        data-review-editor=""
        data-split={props.split ? '' : undefined}
        onPointerMove={({ target, clientX, clientY }) => {
          // Who writes a comment asks nothing about the line above it.
          const row = room.contains(target as Node) ? null : (view?.rowAtPoint(clientX, clientY) ?? null)
          // Where the pointer meets no row, the last one stays, so the button doesn't vanish on
          // the way to it. `rested` is told of the null all the same.
          if (row) setPointed(row)
          rested.move(row, clientX, clientY)
        }}
        onPointerLeave={() => {
          setPointed(null)
          rested.end()
        }}
        onKeyDown={rested.end}
        onContextMenuCapture={({ clientX, clientY }) => {
          // Called by the menu key, it is about the cursor's line.
          menuRow.current = view?.rowAtPoint(clientX, clientY) ?? menuRow.current
        }}
      >
        {range && (
          <span ref={button} className={styles.adder}>
            <IconButton
              label={
                isRange
                  ? translate('review.gutter.add_range_comment', { start: range.startLine, end: range.endLine })
                  : translate('review.gutter.add_comment', { line: range.startLine })
              }
              icon={<PlusIcon size={14} />}
              onClick={() => write(range)}
            />
          </span>
        )}
        {begun &&
          createPortal(
            <CommentComposer
              comment={begun}
              takesFocus={isNew}
              onText={(text) => begin({ ...begun, text })}
              onClose={() => endWriting(drop)}
              onQueue={() => {
                queue?.(begun)
                announce(translate('review.pending.added'))
                endWriting(() => begin(null))
              }}
            />,
            room,
          )}
        {rested.row && !begun && view && view.numberOf(rested.row) !== null && (
          <div role="tooltip" className={`glass ${styles.wrote}`} style={rested.style}>
            <LineOriginCard path={path} line={view.numberOf(rested.row)!} text={rested.row.text} />
          </div>
        )}
      </div>
    </ActionContextMenu>
  )
}

/**
 * Where a comment is written. The editor draws only lines near the screen, and another document has another editor: the
 * element is moved, and who writes in it doesn't notice. `onInput`: somebody writes on where they can't see it.
 */
function useRoom(frame: RefObject<HTMLElement | null>, onInput: () => void): HTMLElement {
  // Made once and kept as long as the component. The composer is drawn into it through a portal,
  // and another element would mount the composer anew, without its focus and caret.
  const [element] = useState(() => {
    const element = document.createElement('div')
    element.className = styles.remark!
    return element
  })
  // Calls the `onInput` of the latest render, without the listeners being taken off and put on
  // again for each.
  const tellInput = useEffectEvent(onInput)
  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    let place: ParentNode | null = null
    // Remembers where the element stood when it got the focus, to tell later whether it has been
    // moved since.
    element.addEventListener('focusin', () => void (place = element.parentNode), { signal })
    element.addEventListener(
      'focusout',
      ({ target }) =>
        queueMicrotask(() => {
          // Taking an element out of the page drops its focus onto the body. The microtask waits
          // until the move is done. If the parent is the same, or something else has the focus,
          // the person left of their own accord and nothing is brought back.
          const isMoved = element.parentNode !== place && document.activeElement === document.body
          if (!isMoved || signal.aborted || !element.contains(target as Node)) return
          // The editor has let go of it, as when its line is scrolled far away. Only an element in
          // the page can hold the focus, so the frame keeps it meanwhile and typing goes on.
          if (!element.isConnected) frame.current?.append(element)
          ;(target as HTMLElement).focus({ preventScroll: true })
        }),
      { signal },
    )
    element.addEventListener(
      'input',
      (event) => {
        // Directly in the frame means that it hangs there without its line. The first input then
        // scrolls back to the line, but not during composition, which a move of the field would
        // break off.
        const isSeen = element.parentNode !== frame.current
        if (!isSeen && !(event as InputEvent).isComposing) tellInput()
      },
      { signal },
    )
    return () => listening.abort()
  }, [element, frame])
  return element
}

/**
 * From editor lines to the row objects that the drawing looks marks up by. A mark whose line has
 * no row in this view is left out.
 */
function marksOf(view: DiffView, { marks }: FileComments): ReadonlyMap<DiffRow, CommentMark> {
  return new Map(
    marks.flatMap(({ editorLine, count, pending }) => {
      const row = view.rowOfLine(editorLine)
      return row ? [[row, { count, pending }] as const] : []
    }),
  )
}

function useComments(view: DiffView | null, comments: FileComments) {
  useEffect(() => {
    if (view) view.mark(marksOf(view, comments))
  }, [view, comments])
}

/** The line with the cursor as a screen reader should hear it, beside its text. */
function spoken(view: DiffView, row: DiffRow, comments: FileComments): string {
  // A removed line is read with its number in the old file, as it has none in the new one.
  const line = view.numberOf(row) ?? view.oldNumberOf(row) ?? ''
  const kind = { '+': 'review.line.added', '-': 'review.line.removed', ' ': 'review.line.same' } as const
  const count = marksOf(view, comments).get(row)?.count
  const words = translate(kind[row.type], { line })
  return count ? translate('common.pair', { a: words, b: translatePlural('review.line.comments', count) }) : words
}

/** Which change a row is in, counted from 1; 0 before the first. */
function hunkAt({ hunks, modifiedNumbers }: DiffDocument, { modified, original }: DiffRow): number {
  const line = modified ?? Math.min(original ?? 1, modifiedNumbers.length)
  return hunks.findLastIndex(({ modifiedLine }) => modifiedLine <= line) + 1
}
