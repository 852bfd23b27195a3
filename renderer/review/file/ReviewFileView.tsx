/** The file that is open: its name, its changes, and what one can do about them. */
import { type ReactNode, type Ref, useImperativeHandle, useRef, useState } from 'react'
import { hasWorkPane } from '#renderer/content/slots.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useApp, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import { firstChangedLine } from '#renderer/foundation/workspace/hunks.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { FilePlace } from '#renderer/review/changes/fileDiff.ts'
import type { ReviewFile } from '#renderer/review/changes/types.ts'
import type { ReviewGit } from '#renderer/review/changes/useReviewGitStatus.ts'
import type { ReviewDiffEditorProps } from '#renderer/review/diff/ReviewDiffEditor.tsx'
import type { DiffControls, Opening } from '#renderer/review/diff/useDiffView.ts'
import { useProvenanceSpot } from '#renderer/review/provenanceSpot.ts'
import { useScopeKey } from '#renderer/review/pieces/useScopeKey.ts'
import { PlacedCommentsList } from '#renderer/review/slots.ts'
import { useFileComments } from '#renderer/review/comments/useFileComments.ts'
import { openReviewFeedback } from '#renderer/review/feedback/request.ts'
import { openFileInEditor } from '#renderer/shell/stores/workPane.ts'
import { FileTitle } from './FileTitle.tsx'
import styles from './file.module.css'
import { LoadingLines } from './LoadingLines.tsx'
import { useFileDiff } from './useFileDiff.ts'

/** The editor is large, and the list can be read before it is there. */
const ReviewDiffEditor = lazyPart<ReviewDiffEditorProps>(
  async () => (await import('#renderer/review/diff/ReviewDiffEditor.tsx')).ReviewDiffEditor,
  LoadingLines,
)

/** So that it comes while the changes are still being read. */
export const loadDiffEditor = (): Promise<void> => ReviewDiffEditor.load().catch(() => {})

/** What the keys of the review need to know of the open file. */
export interface HunkControl {
  /**
   * Counted from 1, and 0 while there is no document, so a reader has to allow for a file without
   * a current hunk.
   */
  current: number
  total: number
  /**
   * A number outside the file is brought to the nearest hunk, and without hunks nothing happens.
   * `takesFocus` is handed on to the editor with the line.
   */
  jumpTo(hunk: number, takesFocus: boolean): void
}

export interface ReviewFileViewProps {
  file: ReviewFile
  git: ReviewGit
  /** Where it can be read. */
  place: FilePlace
  /** On this computer. */
  local: boolean
  /** What the conversation has done to it; the file itself may have gone on since. */
  sessionScoped: boolean
  viewed: boolean
  wraps: boolean
  /**
   * Its `hunkEdge` decides which hunk counts as current before anyone has moved: going backwards
   * through the review enters a file at its last hunk, going forwards at its first.
   */
  opening: Opening
  onArrive(): void
  onView(file: ReviewFile): void
  /**
   * Filled by this view, so that the owner can read the position and jump without holding either
   * itself.
   */
  control: Ref<HunkControl>
}

/**
 * Preferences are kept as text, so each guard narrows a text to the values this view knows. That
 * is also why the switch for the whole file is 'true' or 'false' and has to be compared, not
 * tested for truth.
 */
const isLayout = (text: string): text is 'split' | 'unified' => text === 'split' || text === 'unified'
const isChoice = (text: string): text is 'true' | 'false' => text === 'true' || text === 'false'

/**
 * Joins the parts that share one file: useFileDiff makes the document, the editor shows it, and
 * the title, the comments list and the footer act on it. The current hunk is kept here because the
 * title, the footer and the review keys all need it. Jumps go through `diffControls` to the
 * editor, which reports its own moves back through setHunk.
 */
export function ReviewFileView(props: ReviewFileViewProps): ReactNode {
  const { file, git, place, local, sessionScoped, viewed, wraps, opening, onArrive, onView, control } = props
  useLocale()
  const [layout, setLayout] = usePref('review.diff_layout', isLayout, 'unified')
  const [whole, setWhole] = usePref('review.whole_file', isChoice, 'false')
  // Without a local place nothing is read and only the patches from the list are shown. It also
  // makes `canShowWhole` false, which takes the button for the whole file out of the footer.
  const diff = useFileDiff(file, { place: local ? place : null, sessionScoped, whole: whole === 'true' })
  const { docs } = diff
  const comments = useFileComments(file.path, docs)
  const diffControls = useRef<DiffControls>(null)

  const hunks = docs?.hunks.length ?? 0
  // The hunk is stored with the document it was counted in, because a number from one document
  // means nothing in the next.
  const [at, setAt] = useState<{ docs: DiffDocument | null; hunk: number }>({ docs: null, hunk: 0 })
  // A stored hunk holds only for the very same document object. Once `docs` is replaced, the
  // position falls back to the edge named by `opening`, with no effect needed to reset it: a new
  // document of 4 hunks starts at 4 for 'last' and otherwise at 1.
  const hunk = hunks === 0 ? 0 : at.docs === docs ? at.hunk : opening.hunkEdge === 'last' ? hunks : 1
  const setHunk = (next: number) => setAt({ docs, hunk: next })

  function jumpTo(next: number, takesFocus: boolean) {
    // The lower bound is applied first, so without hunks `to` becomes 0, the lookup at -1 finds
    // nothing and the next check ends the call. With 3 hunks, a wish for 7 becomes 3 and one for 0
    // becomes 1.
    const to = Math.min(Math.max(next, 1), hunks)
    const line = docs?.hunks[to - 1]?.modifiedLine
    if (line === undefined) return
    // Set here as well as by the editor's own report, so the number in the title follows even when
    // the editor is not there yet to reveal the line.
    setHunk(to)
    diffControls.current?.reveal(line, takesFocus)
  }
  function jumpToLine(line: number) {
    const index = docs?.modifiedNumbers.indexOf(line) ?? -1
    if (index >= 0) diffControls.current?.reveal(index + 1, true)
  }
  // Has no dependency list on purpose of freshness: the handle is made anew after each render, so
  // `current`, `total` and `jumpTo` belong to the document now shown. A list that missed one of
  // them would leave the keys with an old position.
  useImperativeHandle(control, () => ({ current: hunk, total: hunks, jumpTo }))

  return (
    <section className={styles.view} aria-label={file.path}>
      <FileTitle
        {...{ file, git, viewed, hunk, hunks, layout }}
        counts={diff}
        onLayout={setLayout}
        onHunk={(next) => jumpTo(next, false)}
        onView={() => onView(file)}
      />
      {diff.loading && <LoadingLines />}
      {docs && (
        <ReviewDiffEditor
          {...{ docs, local, wraps, comments, onArrive }}
          path={file.path}
          split={layout === 'split'}
          ignoreWhitespace={place.ignoreWhitespace}
          opening={opening}
          controls={diffControls}
          onHunk={setHunk}
        />
      )}
      {!docs && !diff.loading && <p className={styles.nothing}>{translate(diff.reason ?? 'review.no_text')}</p>}
      {docs && <PlacedCommentsList file={file} docs={docs} onJump={jumpToLine} />}
      {diff.truncated && (
        <Notice className={styles.notice} announce={false}>
          {translate('review.truncated')}
        </Notice>
      )}
      <Doings
        file={file}
        line={docs?.hunks[Math.max(0, hunk - 1)]?.patch ?? null}
        whole={diff.canShowWhole ? whole === 'true' : null}
        onWhole={(next) => setWhole(next ? 'true' : 'false')}
      />
    </section>
  )
}

interface DoingsProps {
  file: ReviewFile
  /** The patch at which the file is open. */
  line: string | null
  /** Null: there is nothing around the changes to show. */
  whole: boolean | null
  onWhole(whole: boolean): void
}

/** What leads on from here. */
function Doings({ file: { path, status }, line: patch, whole, onWhole }: DoingsProps): ReactNode {
  const openPane = useOpenPane()
  const scope = useScopeKey()
  const spot = useProvenanceSpot()
  // The spot may belong to another file, and its line would be wrong here, so it counts only when
  // the paths match.
  const own = spot?.path === path ? spot : null
  const hasConversation = useApp(({ activeId }) => activeId !== null)
  // A deleted file has nothing left to open, and the host must offer files as well as an editor
  // pane.
  const canEdit = HOST_CAN.files && hasWorkPane('editor') && status !== 'deleted'
  // A comment needs a line to speak of and an open conversation to receive it.
  const canComment = own !== null && hasConversation
  // With none of the three buttons to show, the footer is left out altogether instead of standing
  // empty.
  if (!canEdit && !canComment && whole === null) return null
  return (
    <footer className={styles.doings}>
      {canEdit && (
        <button
          type="button"
          data-ring="inside"
          onClick={() => openFileInEditor(openPane, path, scope, own?.line ?? firstChangedLine(patch))}
        >
          {translate('review.open_editor')}
        </button>
      )}
      {canComment && (
        <button type="button" data-ring="inside" onClick={() => openReviewFeedback({ ...own, selection: '' })}>
          {translate('review.feedback.line', { line: own.line })}
        </button>
      )}
      {whole !== null && (
        <button type="button" data-ring="inside" aria-pressed={whole} onClick={() => onWhole(!whole)}>
          {translate('action.show_file')}
        </button>
      )}
    </footer>
  )
}
