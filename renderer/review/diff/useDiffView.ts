import {
  type Ref,
  type RefObject,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import { createDiffView, type DiffView } from './diffView.ts'

export interface DiffControls {
  /** By the line in the document's new version, counted from 1. */
  reveal(editorLine: number, takesFocus: boolean): void
}

/** At which change a file opens, and whether the keys go on in there. */
export interface Opening {
  hunkEdge: 'first' | 'last'
  takesFocus: boolean
  /** The number of the line to go to, whatever the edge. */
  line?: number
}

export interface DiffViewOptions {
  docs: DiffDocument
  path: string
  split: boolean
  wraps: boolean
  ignoreWhitespace: boolean
  opening: Opening
  controls: Ref<DiffControls>
  /** It has gone to the line of its opening. */
  onArrive(): void
}

/** Makes a view for each document and layout. It stays at the line that was read. */
export function useDiffView(
  frame: RefObject<HTMLDivElement | null>,
  { docs, path, split, wraps, ignoreWhitespace, opening, controls, onArrive }: DiffViewOptions,
  onCursor: (view: DiffView) => void,
  onMove: () => void,
): DiffView | null {
  const [view, setView] = useState<DiffView | null>(null)
  const read = useRef<{ path: string; line: number; hadFocus: boolean } | null>(null)
  const first = useEffectEvent(() => ({ wraps, opening }))
  const tellCursor = useEffectEvent(onCursor)
  const tellMove = useEffectEvent(onMove)
  const tellArrived = useEffectEvent(onArrive)

  useLayoutEffect(() => {
    const parent = frame.current
    if (!parent) return
    const { wraps, opening } = first()
    const made: DiffView = createDiffView({
      ...{ parent, docs, path, split, wraps, ignoreWhitespace },
      label: translate('review.diff_label', { path }),
      onCursor: () => tellCursor(made),
      onMove: () => tellMove(),
    })
    // Before the button for comments, so that Tab leads from the line to it.
    parent.prepend(made.dom)
    const before = read.current?.path === path ? read.current : null
    const last = docs.hunks.at(-1)
    if (before) made.scrollToNumber(before.line)
    else if (opening.hunkEdge === 'last' && last && docs.hunks.length > 1) {
      const row = made.rowOfLine(last.modifiedLine)
      if (row) made.reveal(row, false)
    }
    if (before ? before.hadFocus : opening.takesFocus) made.main.focus()
    setView(made)
    return () => {
      read.current = { path, line: made.topNumber(), hadFocus: made.main.hasFocus }
      made.destroy()
      setView(null)
    }
  }, [frame, docs, path, split, ignoreWhitespace])

  useEffect(() => view?.wrap(wraps), [view, wraps])
  const { line } = opening
  useEffect(() => {
    if (!view || line === undefined) return
    const row = view.rowOfNumber(line)
    if (row) view.reveal(row, true)
    tellArrived()
  }, [view, line])
  useImperativeHandle(
    controls,
    () => ({
      reveal(editorLine, takesFocus) {
        const row = view?.rowOfLine(editorLine)
        if (row) view?.reveal(row, takesFocus)
      },
    }),
    [view],
  )
  return view
}
