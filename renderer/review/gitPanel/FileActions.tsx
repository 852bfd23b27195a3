/** What git can do with one file, in its row and above its changes. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isDiscardableChange } from '#renderer/foundation/workspace/git.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, MinusIcon, UndoIcon } from '#renderer/kit/icons/icons.ts'
import type { ReviewGit } from '#renderer/review/changes/useGitStatus.ts'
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

/** Stands where the file's icon is: under the pointer, when it is staged, and while one is committing. */
export function StageBox({ icon, tabIndex, ...file }: InRow & { icon: ReactNode }): ReactNode {
  const row = rowOf(file)
  const { stage, unstage } = useGitActions(file.git)
  const isBusy = useGitWork(({ busy }) => busy !== null)
  const committing = useGitWork(({ committing }) => committing)
  if (!row) return icon
  const { path, staged } = row
  const canStage = canStageFile(row)
  const checked = isPartlyStaged(row) ? 'mixed' : staged
  return (
    <span className={styles.stage} data-shown={committing || staged ? '' : undefined}>
      {icon}
      {/* biome-ignore lint/a11y/useSemanticElements: drawn in the place of an icon */}
      <button
        type="button"
        role="checkbox"
        tabIndex={tabIndex}
        aria-checked={checked}
        aria-disabled={isBusy || !(canStage || staged)}
        aria-label={translate('review.git.stage_file', { path })}
        onClick={() => {
          if (!isBusy && (canStage || staged)) void (canStage ? stage(path) : unstage(path))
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
  const row = rowOf(file)
  const { discard } = useGitActions(file.git)
  const isBusy = useGitWork(({ busy }) => busy !== null)
  if (!row || !isDiscardableChange(row)) return null
  return (
    <IconButton
      data-size="compact"
      className={styles.discard}
      tabIndex={tabIndex}
      label={translate('review.git.discard_file', { path: row.path })}
      icon={<UndoIcon size={14} />}
      disabled={isBusy}
      focusableWhenDisabled
      onClick={() => discard(row)}
    />
  )
}

export function FileGitActions(file: FileProps): ReactNode {
  const row = rowOf(file)
  const { stage, unstage, discard } = useGitActions(file.git)
  const isBusy = useGitWork(({ busy }) => busy !== null)
  if (!row) return null
  const { path } = row
  const button = (word: string, act: () => unknown) => (
    <Button
      variant="ghost"
      data-size="compact"
      disabled={isBusy}
      focusableWhenDisabled
      aria-label={translate('common.pair', { a: word, b: path })}
      onClick={() => void act()}
    >
      {word}
    </Button>
  )
  return (
    <>
      {canStageFile(row) && button(translate('review.git.stage_btn'), () => stage(path))}
      {row.staged && button(translate('review.git.unstage_btn'), () => unstage(path))}
      {isDiscardableChange(row) && button(translate('review.git.discard_btn'), () => discard(row))}
    </>
  )
}
