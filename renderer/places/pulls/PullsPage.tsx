/** The open pull requests that concern the person, to be gone through by keyboard. */
import { type ReactNode, useDeferredValue, useMemo, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { useMaintainer } from '#renderer/foundation/maintainer/state.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber, formatRelativeTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { ExternalLink } from '#renderer/kit/styled/references/Links.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { PlaceActions } from '#renderer/places/frame/PlaceFrame.tsx'
import { usePullRequests } from '#renderer/review/pulls/state.ts'
import type { PullRequestStoreState } from '#renderer/review/pulls/types.ts'
import { useListClock } from '#renderer/sidebar/list/useListClock.ts'
import { useWorkspaceNeeds } from '#renderer/sidebar/workspace/needs.ts'
import { AccountTrouble } from './AccountTrouble.tsx'
import { PullsFilters } from './PullsFilters.tsx'
import { createPullsPage, type PullsPage as Page, unsifted } from './pageState.ts'
import styles from './pulls.module.css'
import { MaintainerButton, MoreButton, RepositorySection, RowsComing } from './RepositorySection.tsx'
import { primaryRepository, ReviewSetup, ReviewSetupButton, useReviewAction } from './reviews/ReviewSetupButton.tsx'
import { type ShownPulls, shownPulls } from './shown.ts'
import { usePullsLoading } from './usePullsLoading.ts'
import { useTriageKeys } from './useTriageKeys.ts'
import { problemText } from './words.ts'

/**
 * Joins up to three parts with dots; the middle one is always there, the viewer and the time drop
 * out when they are missing.
 */
function subtitle({ loadedAt }: PullRequestStoreState, { viewer, total, isWhole }: ShownPulls, now: number): string {
  // The clock may have ticked last before the load ended. With now at 1000 and loadedAt at 1500
  // both sides become 1500, so the load never appears to lie in the future. A null loadedAt leaves
  // now as it is.
  const when = formatRelativeTime(loadedAt, Math.max(now, loadedAt ?? 0))
  return [
    viewer && translate('pulls.signed_in_as', { viewer }),
    isWhole && total > 0 ? translate('pulls.count', { n: formatNumber(total) }) : translate('pulls.subtitle'),
    when && translate('pulls.loaded_at', { when }),
  ]
    .filter(Boolean)
    .join(' · ')
}

/**
 * Filters from the page's store and the loaded state meet in shownPulls, and its result feeds the
 * filter bar, the sections and the keyboard handling. The parts below write back to the store or
 * start a load, which brings the next round.
 */
export function PullsPage(): ReactNode {
  useLocale()
  const needs = useWorkspaceNeeds()
  const toasts = useToastManager()
  // The initialiser makes the page object once per mount. Its identity has to stay the same, since
  // memoised sections and rows receive it as a prop, and selection, filters and details live in it
  // until the page is left.
  const [page] = useState(() => createPullsPage(needs, toasts))
  usePullsLoading()
  const state = usePullRequests()
  const folder = useHost(({ state }) => state.workspace)
  // The selector builds a new object each time, so without the shallow comparison it would never
  // look unchanged. It also keeps selecting or unfolding a row from changing the filters'
  // identity, on which the memo below depends.
  const sieve = useStore(
    page.store,
    useShallow(({ query, check, account, sort }) => ({ query, check, account, sort })),
  )
  // A long list follows the letters in its own time.
  const asked = useDeferredValue(sieve)
  // While typing, the urgent render still has the old `asked` and reuses this result; the sifting
  // is done again in the deferred render that follows.
  const shown = useMemo(() => shownPulls(state, asked, folder), [state, asked, folder])
  const isMaintained = useMaintainer(({ repositories }) => repositories.length > 0)
  const reviewAction = useReviewAction()
  // The primary repository has its review button at the top of the page, and its section is told
  // not to offer one, so it never appears twice.
  const primary = primaryRepository(state.repositories, folder)
  const now = useListClock()
  const search = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)
  // The list has a tabIndex of -1, so it can be focused through its ref without becoming a stop
  // for the Tab key.
  useTriageKeys({ page, shown, search, list })

  // Idle counts as loading here, so the page doesn't pass for finished before the first request.
  // The refresh button is disabled only during an actual load.
  const isLoading = state.status === 'idle' || state.status === 'loading'
  // A repository without an entry in rowsOf still gets its section, with no rows. The account's
  // next page is offered only while no filter is on and the account has no problem.
  return (
    <div className={styles.pulls} aria-busy={isLoading}>
      <PlaceActions>
        {isMaintained && <MaintainerButton of={null} />}
        {reviewAction && primary && !primary.problem && <ReviewSetupButton page={page} repository={primary} />}
        <IconButton
          label={translate('pulls.refresh')}
          icon={<RefreshIcon />}
          disabled={state.status === 'loading'}
          focusableWhenDisabled
          onClick={page.refresh}
        />
      </PlaceActions>
      {reviewAction && <ReviewSetup page={page} repositories={state.repositories} action={reviewAction} />}
      <p className={styles.subtitle}>{subtitle(state, shown, now)}</p>
      <PageNote page={page} />
      <PullsFilters page={page} shown={shown} search={search} />
      <AccountTrouble page={page} />
      <Standing page={page} shown={shown} state={state} />
      <div ref={list} tabIndex={-1} className={styles.list}>
        {shown.groups.map(({ id, account, repositories, pullCount }) => (
          <section key={id} className={styles.owner} aria-label={account ?? translate('pulls.local_folders')}>
            {account && (
              <h2>
                {account}
                <CountTicker value={pullCount} max={999} />
              </h2>
            )}
            {repositories.map((repository) => (
              <RepositorySection
                key={repository.id}
                {...{ page, repository, now }}
                rows={shown.rowsOf.get(repository.id) ?? []}
                isOwned={account !== null}
                isFiltered={shown.isFiltered}
                offersReviews={reviewAction !== null && repository.id !== primary?.id}
              />
            ))}
          </section>
        ))}
      </div>
      {state.accountPage?.hasNextPage && !state.accountProblem && !shown.isFiltered && <MoreButton root={null} />}
      {state.loadMoreProblem && <Notice tone="error">{problemText(state.loadMoreProblem)}</Notice>}
      {shown.rows.length > 0 && <p className={styles.hint}>{translate('pulls.shortcuts_hint')}</p>}
    </div>
  )
}

/** Why something wasn't done. */
function PageNote({ page }: { page: Page }) {
  // A note stays until it is dismissed or until the next opening or cloning clears it.
  const note = useStore(page.store, ({ note }) => note)
  if (!note) return null
  return (
    <Notice tone="error" onDismiss={() => page.store.setState({ note: null })}>
      {note.text}{' '}
      {note.url && (
        <ExternalLink href={note.url} onOpen={page.openAddress}>
          {translate('pulls.open_on_github')}
        </ExternalLink>
      )}
    </Notice>
  )
}

interface StandingProps {
  page: Page
  shown: ShownPulls
  state: PullRequestStoreState
}

/** In place of a list that isn't there. */
function Standing({ page, shown, state: { status, repositories, accountProblem } }: StandingProps) {
  // An account problem ends the waiting even if the status hasn't moved on, so placeholders don't
  // stand beside an error.
  const isComing = (status === 'idle' || status === 'loading') && !accountProblem
  // Once a repository is loading or has pull requests, its own section fills the space. `every` is
  // true for an empty list, so the very first load, with no repositories known yet, gets the four
  // placeholder rows.
  if (isComing && repositories.every((one) => one.state !== 'loading' && one.pullRequests.length === 0)) {
    return <RowsComing rows={4} />
  }
  if (status === 'unsupported') return <p className={styles.nothing}>{translate('pulls.unsupported')}</p>
  // Until the list is whole, finding nothing proves nothing, so neither of the sentences below may
  // be shown.
  if (!shown.isWhole) return null
  if (shown.total === 0) {
    // After a failed load "no pull requests" would be a false answer, so the sentence is held
    // back. Without a problem, or with one of kind "refused", it is shown.
    const isSaid = accountProblem !== null && accountProblem.kind !== 'refused'
    return isSaid ? null : <p className={styles.nothing}>{translate('pulls.empty')}</p>
  }
  // From here on there are pull requests, but the filters hide every one of them. The reset sets
  // query, check and account and leaves the chosen order alone, because `unsifted` has no sort.
  if (!shown.isFiltered || shown.rows.length > 0) return null
  return (
    <div className={styles.nothing}>
      <p>{translate('ui.list.no_results')}</p>
      <Button onClick={() => page.store.setState(unsifted)}>{translate('sessions.reset_filters')}</Button>
    </div>
  )
}
