/** What has changed, file by file: to read, to judge, and to answer. */
import {
  type FocusEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react'
import { hasWorkPane } from '#renderer/content/slots.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost, useOpenPane, useReviewTarget, useWorkspaceStatus } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { ReviewFile } from '#renderer/review/changes/types.ts'
import type { Opening } from '#renderer/review/diff/useDiffView.ts'
import { ReviewFileView, type HunkControl, loadDiffEditor } from '#renderer/review/file/ReviewFileView.tsx'
import { nextReviewStep, reviewStepKey } from '#renderer/review/file/steps.ts'
import { IntegratePanelHost } from '#renderer/review/integrate/IntegratePanel.tsx'
import { PendingCommentsBar } from '#renderer/review/comments/PendingCommentsBar.tsx'
import { ReviewFeedbackHost } from '#renderer/review/feedback/ReviewFeedbackDialog.tsx'
import { ReviewGitPanel } from '#renderer/review/gitPanel/ReviewGitPanel.tsx'
import { useScopeKey } from '#renderer/review/pieces/useScopeKey.ts'
import { rememberReviewPlace, useReviewPlace } from '#renderer/shell/stores/review.ts'
import { openFileInEditor } from '#renderer/shell/stores/workPane.ts'
import { FileList, FileStrip } from './FileList.tsx'
import { Notices } from './Notices.tsx'
import styles from './pane.module.css'
import { ReviewScopeBar, useWrap } from './ReviewScopeBar.tsx'
import { SummaryBar } from './SummaryBar.tsx'
import { type ShownReview, useReview, useTarget } from './useReview.ts'
import { useViewed } from './viewed.ts'
import { WorktreeChipBar } from './WorktreeChipBar.tsx'

/**
 * Holds the review together: `useReview` is called once and its result handed to the bars and
 * notices, so that all speak of the same scope. `useOpenFile` decides which file is open, and the
 * list, the summary, the pending comments and the step keys all change it through the same
 * `select`.
 */
export function Review(): ReactNode {
  useLocale()
  const review = useReview()
  const { threadId, scope, changes, git, base } = review
  const { files, local } = changes
  const folder = useHost(({ state }) => state.workspace)
  const [ignoreWhitespace, setIgnoreWhitespace] = useState(false)
  const [expanded, setExpanded] = useState(true)
  const [wrap] = useWrap()
  const viewed = useViewed(useReviewName(review), files)
  const { file, opening, select, arrive } = useOpenFile(threadId, files)

  // Fetches the diff editor before a file needs it. `void` matters: React would take whatever an
  // effect returns for its cleanup.
  useEffect(() => void loadDiffEditor(), [])

  const pane = useRef<HTMLElement>(null)
  // Handed to the file's view, and read only at the moment a key is pressed. As a ref, it lets the
  // current hunk change without drawing the whole review again.
  const control = useRef<HunkControl>(null)
  useSteps(pane, () => ({ files, file, control: control.current }), select)
  const keepsFocus = useKeptFocus(pane)
  const openPane = useOpenPane()
  const panes = useScopeKey()

  // The base counts only in the branch scope; elsewhere it is null, so choosing another base
  // leaves this object's content alone. The memo keeps one object for as long as its parts stay
  // the same.
  const place = useMemo(
    () => ({ threadId, folder, base: scope === 'branch' ? (base?.base ?? null) : null, ignoreWhitespace }),
    [threadId, folder, scope, base, ignoreWhitespace],
  )
  // One line saves no room with a single file, so that one is always shown as the full list.
  const List = expanded || files.length <= 1 ? FileList : FileStrip
  const path = file?.path ?? null
  // The key of the file's view joins folder, conversation, scope and path: a change of any of them
  // mounts a new view, and no state of one diff is carried into another. Only the session scope
  // gives the git panel a set of paths; otherwise it gets null.
  return (
    <section
      {...keepsFocus}
      ref={pane}
      tabIndex={-1}
      className={styles.pane}
      data-pane="review"
      aria-label={translate('pane.review')}
      aria-busy={changes.loading || undefined}
    >
      <WorktreeChipBar />
      <IntegratePanelHost threadId={threadId} />
      <ReviewScopeBar review={review} ignoreWhitespace={ignoreWhitespace} onIgnoreWhitespace={setIgnoreWhitespace} />
      {changes.title && <h3 className={styles.heading}>{changes.title}</h3>}
      <Notices review={review} />
      <PendingCommentsBar
        place={local ? place : null}
        onJump={(path, line) => {
          // Chosen even if the list doesn't have it: the path is remembered first, so a list that
          // comes with another scope can open at it.
          select(path, { ...plainly, line })
          if (files.some((file) => file.path === path)) return
          // It was said of changes that are shown elsewhere, or of what is no change any more.
          const other = review.scopeWith(path)
          // A scope that has the file goes before the editor, which needs a host with files and an
          // editor pane. If neither is to be had, the jump ends here.
          if (other && other !== scope) review.setScope(other)
          else if (HOST_CAN.files && hasWorkPane('editor')) openFileInEditor(openPane, path, panes, line)
        }}
      />
      {files.length > 0 && (
        <>
          <SummaryBar {...{ files, path, viewed, expanded }} onExpand={setExpanded} onSelect={select} />
          <List {...{ files, path, viewed, git }} onSelect={select} />
        </>
      )}
      {file && (
        <ReviewFileView
          key={`${folder} ${threadId} ${scope} ${file.path}`}
          {...{ file, git, place, local, opening, control }}
          onArrive={arrive}
          sessionScoped={scope === 'session'}
          viewed={viewed.isViewed(file)}
          wraps={wrap === 'on'}
          onView={viewed.toggle}
        />
      )}
      <ReviewGitPanel
        git={git}
        scopedPaths={scope === 'session' ? files.map(({ path }) => path) : null}
        scopeSettled={!changes.loading}
        onShowOthers={scope === 'session' && review.scopes.length > 1 ? () => review.setScope('working') : null}
      />
      <ReviewFeedbackHost />
    </section>
  )
}

/** What tells this review from every other. */
function useReviewName({ threadId, scope }: ShownReview) {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const folder = useHost(({ state }) => state.workspace)
  const branch = useWorkspaceStatus((info) => info?.branch ?? null)
  // Keeps one array until a part of it changes. A review without a conversation gets the word
  // "workspace" in the place of its id, so the name always has five parts.
  return useMemo(
    () => [person, folder, branch, threadId ?? 'workspace', scope],
    [person, folder, branch, threadId, scope],
  )
}

/**
 * How a file opens if nothing else is asked: at its first hunk, with the focus left where it is.
 * Being one constant, setting it twice in a row changes no state.
 */
const plainly: Opening = { hunkEdge: 'first', takesFocus: false }

/** The file that somebody has led to, else the one at which the review was left, else the first. */
function useOpenFile(threadId: string | null, files: readonly ReviewFile[]) {
  const target = useTarget()
  const { set: setTarget } = useReviewTarget()
  const { path } = useReviewPlace(threadId)
  const [opening, setOpening] = useState(plainly)
  // Its identity changes only with the conversation. The rows compare `onSelect` when deciding
  // whether to draw again, so a new function on each drawing would redraw them all.
  const select = useCallback(
    (path: string, how = plainly) => {
      setOpening(how)
      rememberReviewPlace(threadId, { path })
    },
    [threadId],
  )
  // Takes the path out of the target once it is used, but leaves the agent's key. `select` changes
  // with the conversation and runs this again, and a path still standing there would be chosen a
  // second time.
  useEffect(() => {
    if (target.path === null) return
    select(target.path)
    // It was meant for this conversation alone.
    setTarget(target.agentKey === null ? null : { agentKey: target.agentKey })
  }, [target, select, setTarget])
  // The remembered path isn't overwritten when its file is missing. With "b.ts" remembered and
  // only "a.ts" and "c.ts" in the list, "a.ts" is shown, opened plainly, as a line or hunk asked
  // for in "b.ts" means nothing there. Once "b.ts" is back, it is the open one again.
  const found = files.find((file) => file.path === path)
  const arrive = useCallback(() => setOpening(plainly), [])
  return { file: found ?? files[0] ?? null, opening: found ? opening : plainly, select, arrive }
}

interface Place {
  files: readonly ReviewFile[]
  file: ReviewFile | null
  control: HunkControl | null
}

/**
 * Fits the row of the full list as well as the chip of the strip, since both carry the two
 * attributes.
 */
const openRow = '[data-review-file][aria-current="true"]'

/** A file that is discarded, or a form once all is committed, takes the focus with it: the open file gets it then. */
function useKeptFocus(pane: RefObject<HTMLElement | null>) {
  const isHere = useRef(false)
  // Runs after every drawing, as any of them may have removed the focused element. The browser
  // then falls back to the body, so a focus that rests anywhere else was put there on purpose and
  // is left alone. Without an open row the pane itself takes it, which its tabIndex of -1 allows.
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      if (!isHere.current || document.activeElement !== document.body) return
      const next = pane.current?.querySelector<HTMLElement>(openRow) ?? pane.current
      next?.focus({ preventScroll: true })
    })
    return () => cancelAnimationFrame(frame)
  })
  return {
    onFocus() {
      isHere.current = true
    },
    /** Not heard of what is taken out of the page. */
    onBlur({ relatedTarget }: FocusEvent) {
      // Moving between two elements of the pane keeps this true. A `relatedTarget` of null, as
      // when the window loses the focus, makes it false.
      isHere.current = pane.current?.contains(relatedTarget) === true
    },
  }
}

/** The keys "[" and "]", wherever in the review one is. */
function useSteps(
  pane: RefObject<HTMLElement | null>,
  place: () => Place,
  select: (path: string, how: Opening) => void,
) {
  // An effect event sees the `place` and `select` of the latest drawing, so the listener below can
  // stay in place while files and selection change.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const step = reviewStepKey(event)
    if (!step) return
    const { files, file, control } = place()
    // Without a file view the hunk counts are 0. The answer is another hunk of this file, a file
    // to go to, or nothing, and in the last case the key is left to whoever else wants it.
    const next = nextReviewStep(
      {
        paths: files.map(({ path }) => path),
        currentPath: file?.path ?? null,
        currentHunk: control?.current ?? 0,
        totalHunks: control?.total ?? 0,
      },
      step,
    )
    if (!next) return
    event.preventDefault()
    event.stopPropagation()
    if (next.kind === 'hunk') control?.jumpTo(next.hunk, true)
    else {
      // Decides who has the focus after the step. From the list it stays in the list, on the new
      // row, one frame later when that row is marked; from anywhere else the new diff takes it,
      // and the pane holds it in the meantime.
      const isInList = (event.target as Element).closest('[data-review-file]') !== null
      select(next.path, { hunkEdge: next.hunkEdge, takesFocus: !isInList })
      // The lines that had it are gone; the next ones take it once they are there.
      if (!isInList) pane.current?.focus({ preventScroll: true })
      else requestAnimationFrame(() => pane.current?.querySelector<HTMLElement>(openRow)?.focus())
    }
  })
  // Listens in the capture phase, so a step is handled before the key reaches the diff editor or
  // any other element inside the pane. Removal needs the same function and the same phase.
  useEffect(() => {
    const element = pane.current
    const hear = (event: KeyboardEvent) => onKey(event)
    element?.addEventListener('keydown', hear, { capture: true })
    return () => element?.removeEventListener('keydown', hear, { capture: true })
  }, [pane])
}
