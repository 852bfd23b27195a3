/**
 * What the review shows of things that have folders of their own. Whoever has one puts it in, in their `register.ts`; until
 * then nothing is drawn in its place, and what leads there isn't offered.
 */
import type { ReactNode } from 'react'
import { componentSlot, slot } from '#renderer/foundation/slots.ts'
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import type { ReviewFile } from './changes/types.ts'
import type { ReviewGit } from './changes/useGitStatus.ts'

/** The way home: commit, push, pull request, merge. Above everything else. */
export const IntegrateHeader = componentSlot<{ threadId: string | null }>()
/** The folders of the repository in which somebody works. Above the way home, while no conversation is open. */
export const WorktreeBar = componentSlot()

// Git --------------------------------------------------------------------------------------------------------------------

export interface GitPanelProps {
  git: ReviewGit
  /** The files that the list shows, where that isn't all of them. */
  paths: readonly string[] | null
  /** Shows all that git knows of. */
  onShowOthers: (() => void) | null
}

/** At the foot of the review. */
export const GitPanel = componentSlot<GitPanelProps>()
/** The box that stages a file; stands where its icon is. */
export const StageBox = componentSlot<{ git: ReviewGit; path: string; icon: ReactNode }>(({ icon }) => icon)
/** Stage and discard, for the file that is open. */
export const FileGitActions = componentSlot<{ git: ReviewGit; path: string }>()

// Comments ---------------------------------------------------------------------------------------------------------------

/** What a person has written about lines of the new version. */
export interface LineComment {
  path: string
  startLine: number
  endLine: number
  /** Of these lines, as much as helps to find them. */
  snippet: string
  text: string
}

export interface FileComments {
  /** Where they stand in the document. */
  marks: readonly { editorLine: number; count: number; pending: boolean }[]
  /** Keeps one until all are sent together. */
  queue: ((comment: LineComment) => void) | null
}

const noComments: FileComments = { marks: [], queue: null }

/** A hook. Answers the same object while nothing has changed. */
export const useFileComments = slot((_path: string, _docs: DiffDocument | null): FileComments => noComments)
/** Those that wait to be sent. */
export const PendingCommentsBar = componentSlot<{ onJump(path: string, line: number): void }>()
/** What others have said, below the code. */
export const PlacedComments = componentSlot<{ file: ReviewFile; docs: DiffDocument; onJump(line: number): void }>()
/** Opens the dialog that sends one comment at once. */
export const openReviewFeedback = slot(
  (_about: { path: string; line: number | null; text: string; selection: string }): void => {},
)
/** That dialog. */
export const ReviewFeedbackHost = componentSlot()

// Who wrote a line -------------------------------------------------------------------------------------------------------

/** Asks for the popover; there is one in a page. */
export const askLineOrigin = slot((_line: { path: string; line: number; text: string }): void => {})
export const askFileHistory = slot((_path: string): void => {})
/** Says it in a few words, beside the line on which the pointer rests. */
export const LineOriginCard = componentSlot<{ path: string; line: number; text: string }>()
