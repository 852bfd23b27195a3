/** Fetched with the first text: the editor's code is large. */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useAppearance } from '#renderer/foundation/kept/appearance.ts'
import { usePaneFocus } from '#renderer/panes/panel/paneFocus.ts'
import { setProvenanceSpot } from '#renderer/review/provenanceSpot.ts'
import { useWorkPane } from '#renderer/shell/stores/workPane.ts'
import styles from './editor.module.css'
import type { OpenFile } from './openFile.ts'
import { createTextView, type TextView } from './textView.ts'

export interface TextEditorProps {
  file: OpenFile
  readOnly: boolean
}

export function TextEditor({ file, readOnly }: TextEditorProps): ReactNode {
  const frame = useRef<HTMLDivElement>(null)
  const { editorWordWrap: wraps } = useAppearance()
  const [view, setView] = useState<TextView | null>(null)
  const first = useRef({ wraps, readOnly })
  useLayoutEffect(() => {
    first.current = { wraps, readOnly }
  })
  useLayoutEffect(() => {
    const made = createTextView(frame.current!, file, first.current)
    setView(made)
    return () => {
      made.close()
      setView(null)
    }
  }, [file])
  useEffect(() => view?.change({ wraps, readOnly }), [view, wraps, readOnly])
  useSoughtLine(view, file)
  useSpot(view, file)
  usePaneFocus('editor', view !== null, () => view?.focus())
  return <div ref={frame} data-editor={file.path} className={styles.text} />
}

/** Commands that are about a line mean the one with the cursor. */
function useSpot(view: TextView | null, file: OpenFile) {
  useEffect(() => {
    if (!view) return
    const tell = () => setProvenanceSpot(view, { path: file.path, ...view.line(), local: true })
    tell()
    const stop = file.spot.subscribe(tell)
    return () => {
      stop()
      setProvenanceSpot(view, null)
    }
  }, [view, file])
}

/** Each call for a line counts once: who comes back finds the file as they left it. */
let shown = 0

function useSoughtLine(view: TextView | null, file: OpenFile) {
  const line = useWorkPane(({ editorLine }) => editorLine)
  const call = useWorkPane(({ editorJumpSeq }) => editorJumpSeq)
  useEffect(() => {
    if (!view || call === shown) return
    shown = call
    if (line === null) return
    view.showLine(line)
    // It is a line of the file as it stands on disk, and the agent may just have changed that.
    const before = file.text()
    let isOver = false
    void file.check().then(() => {
      if (!isOver && !file.isDirty() && file.text() !== before) view.showLine(line)
    })
    return () => {
      isOver = true
    }
  }, [view, file, line, call])
}
