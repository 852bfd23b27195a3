/** What git can do with one file, in its row and above its changes. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isDiscardableChange } from '#renderer/foundation/workspace/git.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, MinusIcon, UndoIcon } from '#renderer/kit/icons/icons.ts'
import type { ReviewGit } from '#renderer/review/changes/useReviewGitStatus.ts'
import styles from './fileActions.module.css'
import { canStageFile, gitStateWord, isPartlyStaged } from './rows.ts'
import { useGitActions } from './useGitActions.ts'
import { useGitWork } from './work.ts'

interface FileProps {
  git: ReviewGit
  path: string
}

/** Of a list, Tab comes to the row that is open alone. */
interface InRow extends FileProps {
  tabIndex: 0 | -1
}

/** None while git can't say how the file stands. */
const rowOf = ({ git, path }: FileProps) =>
  git.unavailable ? undefined : git.status?.files.find((file) => file.path === path)

/**
 * Looks the file up in each render and joins to its row what may be done with it and the calls
 * that do it. Null when git is unavailable, has told no status yet or doesn't list the path, so
 * each caller needs an answer for null. `busy` is about git as a whole, not this file: one running
 * action turns off the controls of the other rows too.
 */
function useReviewGitRow(file: FileProps) {
  const { stage, unstage, discard } = useGitActions(file.git)
  const busy = useGitWork(({ busy }) => busy !== null)
  const row = rowOf(file)
  // Comes after the hooks, which must run in each render, also when the row has gone since the
  // last one.
  if (!row) return null
  const { path } = row
  // By the letters of git: ' M' can only be staged, 'M ' only unstaged, and 'MM' both, as a part
  // of it is on each side.
  return {
    ...{ row, busy, canStage: canStageFile(row), canUnstage: row.staged, canDiscard: isDiscardableChange(row) },
    stage: () => void stage(path),
    unstage: () => void unstage(path),
    discard: () => discard(row),
  }
}

/** Stands where the file's icon is: under the pointer, when it is staged, and while one is committing. */
export function StageBox({ icon, tabIndex, ...file }: InRow & { icon: ReactNode }): ReactNode {
  const found = useReviewGitRow(file)
  const committing = useGitWork(({ committing }) => committing)
  if (!found) return icon
  const { row, busy, canStage, canUnstage, stage, unstage } = found
  // The partly staged case is asked first, since `staged` is true for it as well. 'MM' gives
  // 'mixed', 'M ' true and ' M' false.
  const checked = isPartlyStaged(row) ? 'mixed' : row.staged
  // Also off for a conflict in which one side deleted the file. It is only told through
  // `aria-disabled`, so the button keeps its focus and still gets clicks: the handler has to ask
  // `isOff` itself.
  const isOff = busy || !(canStage || canUnstage)
  return (
    <span className={styles.stage} data-shown={committing || row.staged ? '' : undefined}>
      {icon}
      {/* biome-ignore lint/a11y/useSemanticElements: drawn in the place of an icon */}
      <button
        type="button"
        role="checkbox"
        tabIndex={tabIndex}
        aria-checked={checked}
        aria-disabled={isOff}
        aria-label={translate('review.git.stage_file', { path: row.path })}
        onClick={() => {
          // Where both are possible, staging wins: a click on a partly staged file stages the
          // rest, and the next click unstages all of it.
          if (!isOff) (canStage ? stage : unstage)()
        }}
      >
        {checked === 'mixed' ? <MinusIcon size={16} /> : checked && <CheckIcon size={12} />}
      </button>
    </span>
  )
}

/** A word beside the name, where the letter doesn't say it all. */
export function GitStateWord(file: FileProps): ReactNode {
  const row = rowOf(file)
  const word = row && gitStateWord(row)
  return word && <small className={styles.word}>{translate(word)}</small>
}

export function DiscardButton({ tabIndex, ...file }: InRow): ReactNode {
  const found = useReviewGitRow(file)
  // Covers a missing row and one that can't be discarded. While git is busy the button stays,
  // disabled but able to hold the focus.
  if (!found?.canDiscard) return null
  return (
    <IconButton
      data-size="compact"
      className={styles.discard}
      tabIndex={tabIndex}
      label={translate('review.git.discard_file', { path: file.path })}
      icon={<UndoIcon size={14} />}
      disabled={found.busy}
      focusableWhenDisabled
      onClick={found.discard}
    />
  )
}

export function FileHeaderGitActions(file: FileProps): ReactNode {
  const found = useReviewGitRow(file)
  if (!found) return null
  // A partly staged file gets both Stage and Unstage here, where the box has to choose one.
  const { busy, canStage, canUnstage, canDiscard, stage, unstage, discard } = found
  // The visible word is the same for each file, so the accessible name adds the path.
  const button = (word: string, act: () => void) => (
    <Button
      variant="ghost"
      data-size="compact"
      disabled={busy}
      focusableWhenDisabled
      aria-label={translate('common.pair', { a: word, b: file.path })}
      onClick={act}
    >
      {word}
    </Button>
  )
  return (
    <>
      {canStage && button(translate('review.git.stage_btn'), stage)}
      {canUnstage && button(translate('review.git.unstage_btn'), unstage)}
      {canDiscard && button(translate('review.git.discard_btn'), discard)}
    </>
  )
}
