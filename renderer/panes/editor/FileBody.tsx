/*
 * Draws what was read from disk: loading lines, a failure with a way to try again, the text
 * editor, or a preview by kind. Whatever isn't text or loading sits in a frame that can take the
 * focus itself. When one of these replaces another, the keyboard focus is carried over, so that
 * the person isn't dropped out of the pane.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { requestPaneFocus, usePaneFocus } from '#renderer/panes/panel/paneFocus.ts'
import { ImagePreview } from '#renderer/panes/previews/ImagePreview.tsx'
import { NotebookPreview } from '#renderer/panes/previews/NotebookPreview.tsx'
import type { PdfContent } from '#renderer/panes/previews/pdf.ts'
import { LoadingLines } from '#renderer/review/file/LoadingLines.tsx'
import styles from './editor.module.css'
import type { DiskFile } from './kinds.ts'
import type { EditorFileState, OpenFile } from './openFile.ts'
import type { TextEditorProps } from './TextEditor.tsx'

/**
 * Its module is imported apart from this one, so previews don't need the editor's code.
 */
const TextEditor = lazyPart<TextEditorProps>(async () => (await import('./TextEditor.tsx')).TextEditor, LoadingLines)

const PdfPreview = lazyPart<PdfContent & { name: string }>(
  async () => (await import('#renderer/panes/previews/PdfPreview.tsx')).PdfPreview,
  () => <Skeleton height={180} />,
)

interface FileBodyProps {
  file: OpenFile
  disk: EditorFileState['disk']
  readOnly: boolean
}

export function FileBody({ file, disk, readOnly }: FileBodyProps): ReactNode {
  // Called before the early returns, so that it sees each change. It gets only the kind: a text
  // file that is read again is still 'text' and moves no focus.
  useKeptFocus(disk === null || disk === 'failed' ? disk : disk.kind)
  if (disk === null) return <LoadingLines />
  if (disk === 'failed') {
    const action = { label: translate('action.try_again'), onPress: () => void file.load() }
    return (
      <Looked>
        <Notice tone="error" action={action}>
          {translate('editor.open_failed')}
        </Notice>
      </Looked>
    )
  }
  if (disk.kind === 'text') return <TextEditor file={file} readOnly={readOnly} />
  return (
    <Looked>
      <Preview disk={disk} name={fileBaseName(file.path)} />
    </Looked>
  )
}

/** Whoever is in what gives way to something else goes on in that. */
function useKeptFocus(shown: DiskFile['kind'] | 'failed' | null) {
  // Holds what was shown at the last draw, to tell a real change from a mere redraw.
  const last = useRef(shown)
  // Once this is drawn, it may be gone with what had it.
  const hadFocus = document.activeElement?.closest('[data-pane="editor"]') != null
  // Has no dependency list and so runs after each draw; the comparison with last makes it act only
  // on a change.
  useLayoutEffect(() => {
    if (last.current === shown) return
    last.current = shown
    // The browser falls back to the body when the focused element is removed. If the focus is
    // anywhere else, something still has it, and it isn't taken away.
    if (hadFocus && document.activeElement === document.body) requestPaneFocus('editor')
  })
}

/** What one can't write in takes the focus as a whole, so that the keys scroll it. */
function Looked({ children }: { children: ReactNode }) {
  const frame = useRef<HTMLDivElement>(null)
  // Registers the frame as what takes the focus when the editor pane is asked to, as useKeptFocus
  // does.
  usePaneFocus('editor', true, () => frame.current?.focus())
  return (
    <div ref={frame} tabIndex={-1} className={styles.looked}>
      {children}
    </div>
  )
}

function Preview({ disk, name }: { disk: DiskFile; name: string }) {
  switch (disk.kind) {
    case 'image':
      return <ImagePreview data={disk.data} mime={disk.mime} alt={name} tooLarge={disk.isTooLarge} />
    case 'notebook':
      return <NotebookPreview notebook={disk.notebook} renderMarkdown={(text) => <MarkdownView text={text} />} />
    case 'pdf':
      // Content is either what PdfPreview needs or the word 'too-large'; in the latter case the
      // size is told instead, if it is known.
      if (disk.content !== 'too-large') return <PdfPreview {...disk.content} name={name} />
      return (
        <p>
          {translate('editor.pdf')}{' '}
          {disk.size !== null && translate('editor.pdf_size', { size: formatFileSize(disk.size) })}
        </p>
      )
    // Text is of this type too, but FileBody has already handed it to the editor.
    default:
      return <p>{translate('editor.binary')}</p>
  }
}

const mega = 1024 * 1024

/**
 * From 1,048,576 bytes on it counts in MB with one decimal: 1,572,864 bytes give 1.5 MB. Below
 * that it counts in whole kB and never less than 1, so an empty file also shows 1 kB.
 */
export const formatFileSize = (bytes: number): string =>
  bytes >= mega
    ? `${formatNumber(Math.round((bytes / mega) * 10) / 10)} MB`
    : `${formatNumber(Math.max(1, Math.round(bytes / 1024)))} kB`
