/** What hangs below an opened row: whether it can be merged, how large it is, what its author says, and its checks. */
import { type ReactNode, useEffect } from 'react'
import { useStore } from 'zustand'
import type { CheckEntry } from '#core/records/pullRequests.ts'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { ExternalLink } from '#renderer/kit/styled/references/Links.tsx'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import type { PullRequestDetail } from '#renderer/review/pulls/details.ts'
import { DiffCounts } from '#renderer/shell/pieces/DiffCounts.tsx'
import { detailKey, type PullsPage } from './pageState.ts'
import styles from './pulls.module.css'
import type { PullRow } from './shown.ts'
import { mergeStateWord, problemText, verdictMark } from './words.ts'

interface DetailsProps {
  page: PullsPage
  row: PullRow
  /** What can be done with it, where the row itself has no room for that. */
  children: ReactNode
}

/**
 * Shows the details that the page's store holds for this row, and asks for them when it has none.
 * An entry is absent, `loading`, or a result that is either ok or a problem. The offers in
 * `children` stand below in each of these cases, so they can be used before the details arrive or
 * when they fail.
 */
export function PullRequestDetails({ page, row, children }: DetailsProps): ReactNode {
  // Selects just this row's entry, so details arriving for other rows don't draw this one again.
  const entry = useStore(page.store, ({ details }) => details.get(detailKey(row)))
  useEffect(() => {
    // Asks only while there is no entry. A failed result is an entry too, so it is not asked for
    // again from here; if the entry is dropped from the store, the effect runs once more.
    if (!entry) page.readDetails(row)
  }, [page, row, entry])
  return (
    <div className={styles.details} data-pull-details="">
      {!entry || entry === 'loading' ? (
        <div role="status" aria-busy aria-label={translate('pulls.loading')}>
          <Skeleton shape="text" lines={2} />
        </div>
      ) : entry.ok ? (
        <Found detail={entry.value} onOpen={page.openAddress} />
      ) : (
        <p role="alert">{problemText(entry.problem)}</p>
      )}
      <p className={styles.offers}>{children}</p>
    </div>
  )
}

/**
 * Draws the parts of a loaded detail that have something to say. Size, threads and body may be
 * lacking, and each is then left out without disturbing the rest.
 */
function Found({ detail, onOpen }: { detail: PullRequestDetail; onOpen(url: string): void }) {
  // The defaults turn undefined into null, so that one check against null covers both.
  const { additions = null, deletions = null, changedFiles = null, unresolvedThreads = null, body } = detail
  // Merge state and mergeability together give one word; where they give none, the `strong` is
  // left out.
  const merge = mergeStateWord(detail.mergeState, detail.mergeable)
  // Zero is treated in two ways: "0 changed files" is worth showing, but 0 unresolved threads are
  // not mentioned. A body of blanks counts as none, and an empty list of checks reads the same as
  // a missing one.
  return (
    <>
      <p className={styles.size}>
        {merge && <strong>{merge}</strong>}
        <DiffCounts added={additions} removed={deletions} />
        {changedFiles !== null && <span>{translate('pulls.changed_files', { n: formatNumber(changedFiles) })}</span>}
        {!!unresolvedThreads && (
          <span>{translate('pulls.unresolved_threads', { n: formatNumber(unresolvedThreads) })}</span>
        )}
      </p>
      {body?.trim() && (
        <div className={styles.prose}>
          <MarkdownView text={body} size="reading" />
        </div>
      )}
      {detail.checks?.length ? (
        <ul className={styles.checks}>
          {detail.checks.map((check, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: several can have the same name
            <Check key={at} check={check} onOpen={onOpen} />
          ))}
        </ul>
      ) : (
        <p>{translate('pulls.checks_none')}</p>
      )}
    </>
  )
}

/**
 * One check of the list. A verdict that has no mark falls back to `unknown`, while its own word is
 * still written beside the glyph. With a workflow "CI" and the name "build" the line reads "CI /
 * build"; without a workflow just "build". The link is there only if the check has an address.
 */
function Check({ check: { verdict, workflow, name, url }, onOpen }: { check: CheckEntry; onOpen(url: string): void }) {
  return (
    <li data-verdict={verdict}>
      <StateGlyph state={verdictMark[verdict] ?? 'unknown'} size={14} />
      <span>{verdict}</span>
      <span className="cut">{workflow ? `${workflow} / ${name}` : name}</span>
      {url && (
        <ExternalLink href={url} onOpen={onOpen}>
          {translate('pulls.open_on_github')}
        </ExternalLink>
      )}
    </li>
  )
}
