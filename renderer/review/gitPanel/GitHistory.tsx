/*
 * Draws the commits that git's graph tells of, each with its refs, author and day. An effect asks
 * the host and puts the answer into one state: null before the first answer, 'failed' after a
 * refusal, otherwise the commits. Nothing of `status` is drawn; its fields are there to start the
 * effect again when the head, the branch or its distance from the upstream changes. Until the new
 * answer comes, the earlier one stays in view.
 */
import { type ReactNode, useEffect, useReducer, useState } from 'react'
import type { GitCommit, GitStatus } from '#core/engine/git.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatMonthDay } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type GitScope, readGitGraph } from '#renderer/foundation/workspace/git.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import styles from './gitPanel.module.css'

/** The last commits, read anew whenever there is another one, or a branch has moved. */
export function GitHistory({ scope, status }: { scope: GitScope | null; status: GitStatus }): ReactNode {
  const api = useHost(({ api }) => api)
  const [commits, setCommits] = useState<readonly GitCommit[] | 'failed' | null>(null)
  // The number is never shown. Counting up changes a dependency of the effect, and so the same
  // read runs once more.
  const [tries, tryAgain] = useReducer((count: number) => count + 1, 0)

  const { head_oid, branch, upstream, ahead, behind } = status
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the commits and their branches depend on, or another try
  useEffect(() => {
    if (!scope) return
    // Each run has its own flag, set by its cleanup before the next run starts. A late answer for
    // an earlier scope or head is dropped and can't replace a newer one.
    let isOver = false
    void readGitGraph(api, scope).then((told) => {
      if (!isOver) setCommits(told.ok ? told.value.commits : 'failed')
    })
    return () => {
      isOver = true
    }
  }, [api, scope, head_oid, branch, upstream, ahead, behind, tries])

  if (commits === 'failed') {
    const again = { label: translate('action.try_again'), onPress: tryAgain }
    return (
      <Notice tone="warning" className={styles.notice} action={again}>
        {translate('review.git.unavailable')}
      </Notice>
    )
  }
  // Only an answer without commits gets here. Null has no length and goes on to the placeholder
  // rows.
  if (commits?.length === 0) return <p className={styles.others}>{translate('review.git.history_empty')}</p>
  return (
    <ol className={`scroll ${styles.commits}`} aria-label={translate('review.git.history')} aria-busy={!commits}>
      {commits?.map((commit) => <Commit key={commit.id} commit={commit} />) ??
        ['50%', '60%', '40%'].map((width) => (
          <li key={width}>
            <Skeleton shape="text" width={width} />
          </li>
        ))}
    </ol>
  )
}

/**
 * A ref such as `HEAD -> work` is shown as `work`. More than one parent makes the commit a merge.
 */
function Commit({ commit: { short, subject, refs, parents, author, timestamp } }: { commit: GitCommit }): ReactNode {
  const time = Date.parse(timestamp)
  // A timestamp that can't be read gives NaN and no day; the filter drops empty parts, so no
  // separator stands alone.
  const who = [author.name, Number.isNaN(time) ? '' : formatMonthDay(time)].filter(Boolean)
  return (
    <li>
      <code>{short}</code>
      <span className="cut" dir="auto" title={subject}>
        {subject}
      </span>
      {refs.map((ref) => (
        <Chip key={ref} tone="muted">
          {ref.replace(/^HEAD -> /, '')}
        </Chip>
      ))}
      {parents.length > 1 && <small>{translate('review.git.merge')}</small>}
      <span className={styles.who}>{who.join(' · ')}</span>
    </li>
  )
}
