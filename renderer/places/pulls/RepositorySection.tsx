/*
 * Draws one repository of the list: a header with its name, count and offers, then its problem,
 * placeholders or rows. Further pages are fetched through the shared loader, while linking a
 * folder and cloning go through the page object, whose store says which clone is running. The
 * placeholder, the button for more and the maintainer button also serve the page as a whole, the
 * latter two taking null for that case.
 */
import { memo, type ReactNode } from 'react'
import { useStore } from 'zustand'
import { isRepoName, splitRepoName } from '#core/pullRequests/names.ts'
import { maintainedNamed, useMaintainer } from '#renderer/foundation/maintainer/state.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { pathBaseName } from '#renderer/foundation/state/list/folders.ts'
import { formatRelativeTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { pullRequests } from '#renderer/review/pulls/load.ts'
import { usePullRequests } from '#renderer/review/pulls/state.ts'
import type { PullRequestRepository } from '#renderer/review/pulls/types.ts'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { openRoutines } from '#renderer/shell/stores/routines.ts'
import { PullRequestRow } from './PullRequestRow.tsx'
import type { PullsPage } from './pageState.ts'
import styles from './pulls.module.css'
import { ReviewSetupButton } from './reviews/ReviewSetupButton.tsx'
import type { PullRow } from './shown.ts'
import { problemText } from './words.ts'

/**
 * The blocks carry no text, so the label on the status element is what a screen reader gets to
 * announce.
 */
export const RowsComing = ({ rows }: { rows: number }): ReactNode => (
  <div role="status" aria-busy aria-label={translate('pulls.loading')} className={styles.coming}>
    {Array.from({ length: rows }, (_, row) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they are alike
      <Skeleton key={row} height={10} />
    ))}
  </div>
)

/** The next ones of a list: that of the account (null), or of a repository. */
export function MoreButton({ root }: { root: string | null }): ReactNode {
  // `loadingMore` holds a repository's root or the word "account", so null is turned into that
  // word before comparing. If it holds "/work/a", just the button with that root spins, and the
  // account's stays still.
  const isComing = usePullRequests(({ loadingMore }) => loadingMore === (root ?? 'account'))
  return (
    <Button variant="ghost" data-size="compact" loading={isComing} onClick={() => void pullRequests.loadMore(root)}>
      {translate('pulls.load_more')}
    </Button>
  )
}

/** To the page of a repository that the Vuzez looks after, or to all of them (null). */
export const MaintainerButton = ({ of }: { of: { id: string; repo: string } | null }): ReactNode => (
  <Button
    variant="ghost"
    data-size="compact"
    aria-label={of ? translate('pulls.maintainer_for', { name: of.repo }) : undefined}
    onClick={() => (of === null ? openRoutines('routines') : openRoutines('repository', of.id))}
  >
    {translate('pulls.maintainer')}
  </Button>
)

/**
 * `rows` is what the filters have left of this repository, while `repository` carries the loaded
 * state itself.
 */
interface RepositoryProps {
  page: PullsPage
  repository: PullRequestRepository
  rows: readonly PullRow[]
  /** Its owner stands above. */
  isOwned: boolean
  isFiltered: boolean
  /**
   * Changes with the clock and so redraws the section; the rows get only the text made from it.
   */
  now: number
  /**
   * False for the primary repository, whose button is at the top of the page. True is not enough
   * by itself: the repository must also be local and without a problem.
   */
  offersReviews: boolean
}

/**
 * For "octo/tools" under the heading "octo" the label is "tools"; without such a heading it stays
 * "octo/tools", since the owner would otherwise be named nowhere. A repository without a name
 * takes the last part of its folder's path.
 */
function labelOf({ name, root }: PullRequestRepository, isOwned: boolean): string {
  if (!name) return pathBaseName(root)
  return isOwned ? (splitRepoName(name).repo ?? name) : name
}

export const RepositorySection = memo(function RepositorySection(props: RepositoryProps): ReactNode {
  useLocale()
  const { page, repository, rows, isOwned, isFiltered, now, offersReviews } = props
  // The repository's own `page` says whether more can be fetched; it is renamed because `page` is
  // already the page object here.
  const { id, root, name, local, state, problem, page: next } = repository
  const label = labelOf(repository, isOwned)
  // What ails all of them is said once, above.
  const isCommon = usePullRequests(({ accountProblem }) => accountProblem?.kind === problem?.kind)
  const maintained = useMaintainer((state) => maintainedNamed(state, name))
  // Built ahead because it is used with or without a context menu: the menu's target needs a name.
  // The count waits for "ready", so a number that is still growing isn't taken for the total.
  const head = (
    <header>
      <FolderIcon size={14} />
      <h3 title={local ? root : undefined}>{label}</h3>
      {state === 'ready' && <CountTicker value={rows.length} max={999} />}
      {!local && <Chip tone="muted">{translate('pulls.remote_badge')}</Chip>}
      <span className={styles.offers}>
        {maintained && <MaintainerButton of={maintained} />}
        {offersReviews && local && !problem && <ReviewSetupButton page={page} repository={repository} isNamed />}
        {!local && HOST_CAN.folders && <Folders page={page} repository={repository} />}
      </span>
    </header>
  )
  // A problem comes before everything and hides even rows that are there. Placeholders appear only
  // while there are no rows, so a reload leaves the present ones standing. The alert role is for a
  // problem of this repository alone; one shared with the account would otherwise be announced
  // once per section. More is offered only without filters, as newly fetched rows might not pass
  // them.
  return (
    <section className={styles.repository} aria-label={label} data-pull-repository={id}>
      {name ? (
        <ActionContextMenu target={{ kind: 'repository', id, name }} name={name}>
          {head}
        </ActionContextMenu>
      ) : (
        head
      )}
      {problem ? (
        <p role={isCommon ? undefined : 'alert'} className={styles.problem}>
          {problemText(problem)}
        </p>
      ) : state === 'loading' && rows.length === 0 ? (
        <RowsComing rows={2} />
      ) : (
        <ol>
          {rows.map((row) => (
            <PullRequestRow key={row.key} page={page} row={row} age={formatRelativeTime(row.pull.updatedAt, now)} />
          ))}
        </ol>
      )}
      {state === 'ready' && next?.hasNextPage && !isFiltered && <MoreButton root={root} />}
    </section>
  )
})

/** For a repository that is only at the code host. */
function Folders({ page, repository }: Pick<RepositoryProps, 'page' | 'repository'>) {
  // Holds the root of the one repository being cloned. Its own button spins, while those of the
  // others are merely disabled, because page.clone returns early as long as this is set.
  const cloning = useStore(page.store, ({ cloning }) => cloning)
  const isOwn = cloning === repository.root
  // Linking a folder needs no name and is always offered; cloning needs a valid repository name.
  // The spinner starts when the clone reports its beginning, not at the click, as page.clone sets
  // `cloning` in that callback.
  return (
    <>
      <Button variant="ghost" data-size="compact" onClick={() => void page.link()}>
        {translate('pulls.link_local_folder')}
      </Button>
      {isRepoName(repository.name ?? '') && (
        <Button
          variant="ghost"
          data-size="compact"
          loading={isOwn}
          disabled={cloning !== null}
          focusableWhenDisabled
          onClick={() => void page.clone(repository)}
        >
          {translate(isOwn ? 'pulls.cloning' : 'pulls.clone_into_folder')}
        </Button>
      )}
    </>
  )
}
