/** The line above the changes: which file, how much, where one stands in it. */
import type { ReactNode } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { SideBySideIcon, UnifiedIcon } from '#renderer/kit/icons/icons.ts'
import type { ReviewFile } from '#renderer/review/changes/types.ts'
import type { ReviewGit } from '#renderer/review/changes/useReviewGitStatus.ts'
import { DiffCounts, type LineCounts } from '#renderer/shell/pieces/DiffCounts.tsx'
import { FileHeaderGitActions } from '#renderer/review/gitPanel/FileActions.tsx'
import styles from './file.module.css'

interface FileTitleProps {
  file: ReviewFile
  git: ReviewGit
  counts: LineCounts
  viewed: boolean
  /**
   * Counted from 1, and 0 when the file has no hunks. The bar with the two step keys is drawn only
   * while `hunks` is above 0, so the 0 is not shown there.
   */
  hunk: number
  hunks: number
  layout: 'split' | 'unified'
  onLayout(layout: 'split' | 'unified'): void
  /**
   * Gets the hunk to go to, already wrapped at the ends: with 3 hunks, "[" on the first asks for 3
   * and "]" on the last asks for 1. These buttons therefore stay inside the file, while
   * nextReviewStep leads on to another file when the review has several.
   */
  onHunk(hunk: number): void
  /**
   * Says only that the box was pressed, not which state it should take. The box shows `viewed` as
   * it is handed in, so the owner has to work out the new state and pass it back.
   */
  onView(): void
}

/**
 * Layout, hunk and viewed mark are all held by the owner: they come in as props, and a press on
 * them goes out through a callback. Nothing here has to be reset when another file is opened.
 */
export function FileTitle(props: FileTitleProps): ReactNode {
  const { file, git, counts, viewed, hunk, hunks, layout, onLayout, onHunk, onView } = props
  const { path, oldPath } = file
  return (
    <header className={styles.title}>
      <div className={styles.around}>
        <strong title={path}>{fileBaseName(path)}</strong>
        {oldPath && <span className={styles.old}>← {oldPath}</span>}
        <DiffCounts {...counts} />
        {/* biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields */}
        <div role="group" aria-label={translate('review.diff_view')} className={`glass ${styles.later}`}>
          <IconButton
            data-size="compact"
            label={translate('review.unified')}
            icon={<UnifiedIcon size={14} />}
            aria-pressed={layout === 'unified'}
            onClick={() => onLayout('unified')}
          />
          <IconButton
            data-size="compact"
            label={translate('review.split')}
            icon={<SideBySideIcon size={14} />}
            aria-pressed={layout === 'split'}
            onClick={() => onLayout('split')}
          />
          <FileHeaderGitActions git={git} path={path} />
        </div>
      </div>
      {hunks > 0 && (
        <span className={styles.hunks}>
          <StepKey sign="[" label="review.previous_hunk" onPress={() => onHunk(hunk > 1 ? hunk - 1 : hunks)} />
          {translate('review.hunk_of', { n: formatNumber(hunk), total: formatNumber(hunks) })}
          <StepKey sign="]" label="review.next_hunk" onPress={() => onHunk(hunk < hunks ? hunk + 1 : 1)} />
        </span>
      )}
      <Checkbox
        label={translate('review.viewed')}
        checked={viewed}
        onCheckedChange={onView}
        className={styles.viewed}
      />
    </header>
  )
}

interface StepKeyProps {
  /**
   * Serves both as the face of the button and as its aria-keyshortcuts, so it must be the very key
   * that reviewStepKey listens for.
   */
  sign: string
  label: 'review.previous_hunk' | 'review.next_hunk'
  /**
   * Called on a click only. The button announces the key but does not listen for it.
   */
  onPress(): void
}

/** The keys that go from change to change are the brackets around their number. */
const StepKey = ({ sign, label, onPress }: StepKeyProps) => (
  <button
    type="button"
    className={`key ${styles.step}`}
    aria-label={translate(label)}
    aria-keyshortcuts={sign}
    title={translate(label)}
    onClick={onPress}
  >
    {sign}
  </button>
)
