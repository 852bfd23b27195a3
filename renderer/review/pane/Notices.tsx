/** What stands in the way of a whole list, and what one can do about it. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './pane.module.css'
import type { ShownReview } from './useReview.ts'

/**
 * The notices don't exclude each other: a list can be cut short and have reported edits at once,
 * and then both are shown above it.
 */
export function Notices({ review: { changes, scopes, setScope, isOnBase } }: { review: ShownReview }): ReactNode {
  const { files, loading, unavailable, truncated, reportedEdits, retry } = changes
  // `reportedEdits` counts even as an empty array: edits were reported, only without their paths.
  // So it is tested for being there, not for its length, and "nothing" isn't claimed then.
  const isEmpty = files.length === 0 && !loading && !unavailable && !truncated && !reportedEdits
  // Offered only if the review has that scope to go to.
  const toWorking = { label: translate('review.scope.working'), onPress: () => setScope('working') }
  // While loading, the status is there for screen readers, but the grey lines come only if there
  // are no files yet; a reload keeps the old list in view. Of the two closing sentences at most
  // one appears: being on the base branch goes before being empty, and neither is said while
  // loading.
  return (
    <>
      {loading && (
        <span role="status" className={classes.unseen}>
          {translate('composer.menu_loading')}
        </span>
      )}
      {loading && files.length === 0 && (
        <div aria-hidden className={styles.waiting}>
          {['40%', '55%', '40%'].map((width, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they are alike
            <Skeleton key={at} shape="text" width={width} />
          ))}
        </div>
      )}
      {reportedEdits && (
        <Notice className={styles.notice} action={scopes.includes('working') ? toWorking : undefined}>
          {translate('review.external_edit_uncaptured')}
          {reportedEdits.length > 0 && (
            <ul>
              {reportedEdits.map((path) => (
                <li key={path}>
                  <code>{path}</code>
                </li>
              ))}
            </ul>
          )}
        </Notice>
      )}
      {truncated && <Notice className={styles.notice}>{translate('review.truncated')}</Notice>}
      {unavailable && (
        <Notice
          tone="warning"
          className={styles.notice}
          action={retry ? { label: translate('action.try_again'), onPress: retry } : undefined}
        >
          {translate('review.load_failed')}
        </Notice>
      )}
      {isOnBase && !loading ? (
        <p className={styles.nothing}>{translate('review.scope.on_base')}</p>
      ) : (
        isEmpty && <p className={styles.nothing}>{translate('review.nothing')}</p>
      )}
    </>
  )
}
