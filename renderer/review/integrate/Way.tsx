/** Commit, push, pull request: each step also does those before it. Without a remote, the work goes to the first checkout. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CheckIcon } from '#renderer/kit/icons/icons.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { Pull, Work } from './facts.ts'
import styles from './integrate.module.css'
import type { PartProps } from './Tools.tsx'
import type { StepKind } from './useSteps.ts'

interface Leg {
  /** What it says, and what it does. */
  word: TextKey
  /**
   * Where it differs from `word`, the button shows the short word, while its label and tooltip
   * tell all that a click does.
   */
  name: TextKey
  /** Null where there is nothing to do. */
  kind: StepKind | null
  isDone: boolean
  /**
   * There is a step, but it can't be started at the moment.
   */
  isClosed?: boolean
}

interface Place {
  hasRemote: boolean
  /** It is the repository's first checkout. */
  isMain: boolean
  isBlocked: boolean
  canBringBack: boolean
}

/**
 * With 2 changed files, a branch, a remote and a pull request that can be opened, the steps are
 * `commit`, `commit_push` and `commit_push_pr`. Once all is committed but not pushed, commit is
 * done and the others become `push` and `pr`.
 */
export function legsOf(
  { dirtyCount, canPush, branch, isNothingNew }: Work,
  pull: Pull,
  { hasRemote, isMain, isBlocked, canBringBack }: Place,
): Leg[] {
  // An unknown count is taken as not dirty, yet the commit leg is done only at exactly 0. With
  // null it has neither a step nor a check mark.
  const isDirty = (dirtyCount ?? 0) > 0
  const legs: Leg[] = [
    { word: 'integrate.commit', name: 'integrate.commit', kind: isDirty ? 'commit' : null, isDone: dirtyCount === 0 },
  ]
  // Without a branch there is nothing to push or bring back, so committing is all that is left.
  if (!branch) return legs
  if (!hasRemote) {
    // Changes that aren't committed keep this leg from being done and also from having a step:
    // they have to be committed first.
    const isDone = isNothingNew && !isDirty
    const [word, kind] = ['integrate.bring_back', isDone || isDirty ? null : 'bring_back'] as const
    return isMain ? legs : [...legs, { word, name: word, kind, isDone, isClosed: !canBringBack }]
  }
  legs.push(
    isDirty
      ? { word: 'integrate.push', name: 'integrate.commit_push', kind: 'commit_push', isDone: false }
      : { word: 'integrate.push', name: 'integrate.push', kind: canPush ? 'push' : null, isDone: !canPush },
  )
  const word = 'workspace.open.pull_label'
  if (pull.isOpen) {
    legs.push({
      ...{ word: 'integrate.merge', name: 'integrate.merge', kind: 'merge', isDone: false, isClosed: isBlocked },
    })
  } else if (pull.isMerged) legs.push({ word, name: word, kind: null, isDone: true })
  else if (pull.canOpen && (isDirty || !isNothingNew)) {
    const [name, kind] = isDirty
      ? (['integrate.commit_push_pr', 'commit_push_pr'] as const)
      : (['integrate.pr_create', 'pr'] as const)
    legs.push({ word: isDirty ? word : name, name, kind, isDone: false, isClosed: isBlocked })
  }
  return legs
}

export function Way({ home, steps, data, work }: PartProps): ReactNode {
  const legs = legsOf(work, home.pull, {
    hasRemote: data.status.remotes.length > 0,
    isMain: data.tree.main,
    isBlocked: home.traffic.isBlocked,
    canBringBack: home.canBringBack,
  })
  // The first leg that isn't done is the current one. When all are done this is -1, which no index
  // equals, so none is marked.
  const now = legs.findIndex(({ isDone }) => !isDone)
  return (
    <div className={styles.way}>
      {legs.map(({ word, name, kind, isDone, isClosed }, at) => {
        // Passed on as `aria-disabled`, which leaves the button focusable but doesn't stop clicks.
        // That is why the click handler tests it again.
        const isOff = kind === null || isClosed || steps.isBusy
        const leg = (
          <button
            key={word}
            type="button"
            className={styles.leg}
            data-state={isDone ? 'done' : at === now ? 'now' : undefined}
            data-integrate-step={kind ?? undefined}
            aria-label={translate(name)}
            aria-disabled={isOff || undefined}
            onClick={() => kind && !isOff && steps.start(kind)}
          >
            {isDone && <CheckIcon size={12} />}
            {translate(word)}
          </button>
        )
        // The key has to sit on the outermost element of the list, so the tooltip repeats the one
        // of the button.
        if (word === name) return leg
        return (
          <Tooltip key={word} label={translate(name)}>
            {leg}
          </Tooltip>
        )
      })}
    </div>
  )
}
