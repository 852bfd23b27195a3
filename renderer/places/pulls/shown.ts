/** Which pull requests the page shows, in which order, and how many there are of each kind. */
import type { CheckSummary, PullRequestSummary } from '#core/records/pullRequests.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { accountOf, byChange, groupPullRequestsByAccount } from '#renderer/review/pulls/merge.ts'
import {
  localGroup,
  type PullRequestAccountGroup,
  type PullRequestRepository,
  type PullRequestStoreState,
} from '#renderer/review/pulls/types.ts'

/**
 * The type below is derived from this list, and orders must have an entry for each name in it, so
 * a new sort can't be added without its comparison.
 */
export const pullsSorts = ['updated', 'newest', 'status', 'title'] as const
export type PullsSort = (typeof pullsSorts)[number]

/**
 * Compares logins without regard to case and outer spaces: ' Ada' equals 'ada'. Two nulls are not
 * the same, or an unknown author would count as an unknown viewer.
 */
const same = (a: string | null, b: string | null) => a !== null && a.trim().toLowerCase() === b?.trim().toLowerCase()

interface CheckFilter {
  label: TextKey
  /** Of its figure. */
  tone?: 'attention' | 'danger'
  /** Asks who the person is. */
  isPersonal?: true
  /**
   * The viewer is null while nobody is known; the personal filters then match nothing.
   */
  fits(pull: PullRequestSummary, viewer: string | null): boolean
}

const checksAre =
  (state: CheckSummary['state']): CheckFilter['fits'] =>
  ({ checks }) =>
    checks.state === state

/**
 * satisfies checks each entry but keeps the exact keys, from which CheckFilterId is made. The
 * order here is also the order of checkFilterIds.
 */
export const checkFilters = {
  all: { label: 'sessions.filter.all', fits: () => true },
  mine: { label: 'pulls.filter.mine', isPersonal: true, fits: ({ author }, viewer) => same(author, viewer) },
  review_requested: {
    ...{ label: 'pulls.filter.review_requested', tone: 'attention', isPersonal: true },
    fits: ({ requested }, viewer) => requested.some((login) => same(login, viewer)),
  },
  review: {
    ...{ label: 'pulls.filter.review', tone: 'attention' },
    fits: ({ review }) => review === 'review_required' || review === 'changes_requested',
  },
  failing: { label: 'pulls.checks_failing', tone: 'danger', fits: checksAre('failing') },
  pending: { label: 'pulls.checks_pending', tone: 'attention', fits: checksAre('pending') },
  passing: { label: 'pulls.checks_passing', fits: checksAre('passing') },
  draft: { label: 'pulls.draft', fits: ({ draft }) => draft },
} satisfies Record<string, CheckFilter>

export type CheckFilterId = keyof typeof checkFilters
/**
 * Object.keys promises no more than strings, hence the cast.
 */
export const checkFilterIds = Object.keys(checkFilters) as CheckFilterId[]
export const checkFilter = (id: CheckFilterId): CheckFilter => checkFilters[id]

/**
 * What the person has asked for. It can name an account that is no longer listed; shownPulls
 * settles what really applies.
 */
export interface Sieve {
  query: string
  check: CheckFilterId
  /** An account's group, or "all". */
  account: string
  sort: PullsSort
}

/**
 * Lower case, as the result is compared with the id of an account's group. Repositories without an
 * account share localGroup.
 */
const groupOf = (repository: PullRequestRepository) => accountOf(repository)?.toLowerCase() ?? localGroup

/**
 * Returns copies of the repositories that hold just the fitting pull requests, and leaves out
 * those with nothing to show. The repositories passed in stay unchanged.
 */
export function filterPullRequestRepositories(
  repositories: readonly PullRequestRepository[],
  { query, check, account }: Omit<Sieve, 'sort'>,
  viewer: string | null,
): PullRequestRepository[] {
  const wanted = query.trim().toLowerCase()
  // Searches all fields as one text, so '#12' finds number 12 but also 120, and the name or root
  // of a repository brings up all its pull requests that pass the check filter.
  const holds = ({ name, root }: PullRequestRepository, { title, number, author, head, base }: PullRequestSummary) =>
    [title, `#${number}`, author, head, base, name, root].join(' ').toLowerCase().includes(wanted)
  return repositories.flatMap((repository) => {
    if (account !== 'all' && groupOf(repository) !== account) return []
    const pullRequests = repository.pullRequests.filter(
      (pull) =>
        checkFilter(check).fits(pull, repository.viewer ?? viewer) && (wanted === '' || holds(repository, pull)),
    )
    // A repository that is still loading has its place only in the unsifted list. During a search
    // it would stand there empty, as if it had matched.
    const isComing = repository.state === 'loading' && wanted === '' && check === 'all'
    // One with a problem stays even without a match, so that the problem isn't hidden by a filter.
    const stays = pullRequests.length > 0 || repository.state === 'problem' || isComing
    return stays ? { ...repository, pullRequests } : []
  })
}

/**
 * Position is rank: failing is 0 and comes first, unknown is 4 and comes last.
 */
const checkOrder: readonly CheckSummary['state'][] = ['failing', 'pending', 'passing', 'none', 'unknown']
const rank = ({ checks }: PullRequestSummary) => checkOrder.indexOf(checks.state)

const orders: Record<PullsSort, (a: PullRequestSummary, b: PullRequestSummary) => number> = {
  updated: byChange,
  newest: (a, b) => b.number - a.number,
  // Equal ranks give 0, which lets the change decide.
  status: (a, b) => rank(a) - rank(b) || byChange(a, b),
  title: (a, b) => a.title.localeCompare(b.title) || b.number - a.number,
}

/**
 * Sorts a copy, as the list may belong to the store.
 */
export const sortPullRequests = (pulls: readonly PullRequestSummary[], sort: PullsSort): PullRequestSummary[] =>
  pulls.toSorted(orders[sort])

/** A pull request among all that are listed. */
export interface PullRow {
  key: string
  repository: PullRequestRepository
  pull: PullRequestSummary
}

/**
 * Keyed by the pull request object itself, so a row can be collected once its pull request is no
 * longer held elsewhere.
 */
const knownRows = new WeakMap<PullRequestSummary, PullRow>()

/** The very same row while nothing has changed, so that it isn't drawn again for every letter that one looks for. */
function rowOf(repository: PullRequestRepository, pull: PullRequestSummary): PullRow {
  // Reuse depends on identity, not on equal content. The repository must be the store's own
  // object; a filtered copy is new on each call and would never match.
  const known = knownRows.get(pull)
  if (known?.repository === repository) return known
  // The key stays, whatever is pushed to the pull request.
  const row = { key: `${repository.id}:${pull.number}`, repository, pull }
  knownRows.set(pull, row)
  return row
}

export interface ShownPulls {
  viewer: string | null
  /** Before anything is sifted out. */
  total: number
  /** Each repository has answered. */
  isWhole: boolean
  accounts: readonly PullRequestAccountGroup[]
  /**
   * The account that is really applied, which may differ from the one in the sieve.
   */
  account: string
  check: CheckFilterId
  /**
   * How many would be listed under each filter within the chosen account, whatever is in the
   * search box.
   */
  counts: Record<CheckFilterId, number>
  isFiltered: boolean
  groups: readonly PullRequestAccountGroup[]
  /** All that are listed, from top to bottom. */
  rows: readonly PullRow[]
  /**
   * The same rows as above, by the id of their repository.
   */
  rowsOf: ReadonlyMap<string, readonly PullRow[]>
}

const countPulls = (repositories: readonly PullRequestRepository[]) =>
  repositories.reduce((sum, { pullRequests }) => sum + pullRequests.length, 0)

/**
 * Derives all that the page shows from the store and the sieve. It first drops repositories that
 * merely repeat the account's problem, then settles viewer, account and check, and only then
 * filters, sorts and groups.
 */
export function shownPulls(state: PullRequestStoreState, sieve: Sieve, folder: string | null): ShownPulls {
  const said = state.accountProblem?.kind
  // If the account as a whole is reported as missing or signed out, the same problem on a single
  // repository says nothing new. Other kinds stay visible.
  const isSaid = ({ problem }: PullRequestRepository) =>
    (said === 'missing' || said === 'signed_out') && problem?.kind === said
  const all = state.repositories.filter((repository) => !isSaid(repository))
  // Without a viewer in the store, the first repository that names one supplies it.
  const known = state.viewer ?? all.find((one) => one.viewer)?.viewer ?? null
  const viewer = said === 'signed_out' ? null : known
  const view = { viewer, folder }
  const total = countPulls(all)

  const accounts = groupPullRequestsByAccount(all, view).filter(
    ({ pullCount, repositories }) => pullCount > 0 || repositories.some((one) => one.state === 'problem'),
  )
  // A chosen account can vanish from the list, and keeping it would leave the page empty with
  // nothing to pick it by.
  const account = accounts.some(({ id }) => id === sieve.account) ? sieve.account : 'all'
  const check = total === 0 ? 'all' : sieve.check
  // Starts from all repositories with an empty query, so the figures stay put while somebody
  // types.
  const count = (check: CheckFilterId) => {
    const fitting = filterPullRequestRepositories(all, { query: '', check, account }, viewer)
    return [check, countPulls(fitting)] as const
  }

  const matching = filterPullRequestRepositories(all, { ...sieve, check, account }, viewer)
  const sorted = matching.map((one) => ({ ...one, pullRequests: sortPullRequests(one.pullRequests, sieve.sort) }))
  const groups = groupPullRequestsByAccount(sorted, view)
  // Filtering and sorting have made copies. The originals are looked up by id, so that rowOf meets
  // the same repository object again and can return the known row.
  const whole = new Map(all.map((one) => [one.id, one]))
  // Made from the sorted lists, so each list has the chosen order. The flat rows then follow the
  // groups, which makes stepping by keys match what is seen from top to bottom.
  const rowsOf = new Map(
    sorted.map(({ id, pullRequests }) => [id, pullRequests.map((pull) => rowOf(whole.get(id)!, pull))]),
  )
  return {
    ...{ viewer, total, accounts, account, check, groups },
    isWhole: state.status === 'ready' && all.every((one) => one.state === 'ready'),
    counts: Object.fromEntries(checkFilterIds.map(count)) as ShownPulls['counts'],
    isFiltered: sieve.query.trim() !== '' || check !== 'all' || account !== 'all',
    rows: groups.flatMap(({ repositories }) => repositories.flatMap(({ id }) => rowsOf.get(id)!)),
    rowsOf,
  }
}
