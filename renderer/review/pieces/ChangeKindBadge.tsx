import type { ReactNode } from 'react'
import type { ReviewFile } from '#renderer/review/changes/types.ts'
import styles from './pieces.module.css'

const letters = {
  ...{ added: 'A', deleted: 'D', untracked: 'U', conflicted: 'C', copied: 'C', renamed: 'R', modified: 'M' },
}

export type ChangeLetter = (typeof letters)[keyof typeof letters]

/** Git's own word decides; without one, the head of the patch does. */
export function changeKindLetter({ status, patches }: Pick<ReviewFile, 'status' | 'patches'>): ChangeLetter {
  if (status !== null && Object.hasOwn(letters, status)) return letters[status as keyof typeof letters]
  const patch = patches?.[0] ?? ''
  if (/^(?:@@ -0,0 \+\d|new file mode |--- \/dev\/null)/m.test(patch)) return 'A'
  if (/^(?:@@ -\d+(?:,\d+)? \+0,0 @@|deleted file mode |\+\+\+ \/dev\/null)/m.test(patch)) return 'D'
  return /^rename to /m.test(patch) ? 'R' : 'M'
}

/** What happened to a file, as git abbreviates it. */
export const ChangeKindBadge = ({ letter }: { letter: ChangeLetter }): ReactNode => (
  <span aria-hidden className={styles.letter} data-letter={letter}>
    {letter}
  </span>
)
