/** Makes one list of what the code host says of single repositories and of the person's account. */
import { splitRepoName } from '#core/pullRequests/names.ts'
import type { PullRequestSummary } from '#core/records/pullRequests.ts'
import { localGroup, type PullRequestAccountGroup, type PullRequestRepository } from './types.ts'

/** Whose lists they are, and where the person is. */
export interface Viewpoint {
  viewer: string | null
  folder: string | null
}

/**
 * Lower case, so "Owner/Name" and "owner/name" are one repository. Null when the name is missing
 * or can't be split; such a repository can't be matched with anything.
 */
const nameKey = (name: string | null) => splitRepoName(name ?? '').full?.toLowerCase() ?? null

export const accountOf = ({ name }: Pick<PullRequestRepository, 'name'>) => splitRepoName(name ?? '').owner
const accountKey = (repository: PullRequestRepository) => accountOf(repository)?.toLowerCase() ?? null

/** What follows from a repository's name on the code host. */
export const named = (name: string | null, root: string) => ({ id: nameKey(name) ?? root, name })

const lastChange = ({ updatedAt }: PullRequestSummary) => updatedAt ?? ''

/**
 * Groups come in the order in which their keys first appear, and items keep their order within
 * them. Null is a key like any other.
 */
function groupBy<Item, Key>(items: readonly Item[], keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>()
  for (const item of items) {
    const key = keyOf(item)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  return groups
}

/** The latest change first. */
export const byChange = (a: PullRequestSummary, b: PullRequestSummary): number =>
  lastChange(a) === lastChange(b) ? b.number - a.number : lastChange(a) < lastChange(b) ? 1 : -1

/** What the first list says counts, but for checks that only the second one knows. */
export function mergePullRequests(
  first: readonly PullRequestSummary[],
  second: readonly PullRequestSummary[],
): PullRequestSummary[] {
  // Goes by number alone, so both lists must be of the same repository. If the first has 7 with
  // unknown checks and the second has 7 with known ones, the result is the first's 7 with the
  // second's checks.
  const merged = new Map(first.map((pull) => [pull.number, pull]))
  for (const pull of second) {
    const known = merged.get(pull.number)
    if (!known) merged.set(pull.number, pull)
    else if (known.checks.state === 'unknown' && pull.checks.state !== 'unknown') {
      merged.set(pull.number, { ...known, checks: pull.checks })
    }
  }
  return [...merged.values()].sort(byChange)
}

/**
 * Also true for the folder of a copy that was merged into this entry. No folder is held by none.
 */
export const holdsFolder = ({ root, sourceRoots }: PullRequestRepository, folder: string | null): boolean =>
  folder !== null && (root === folder || sourceRoots.includes(folder))

/** Two copies on this computer. The one that the person is in counts, else the first. */
function mergeCopies(
  first: PullRequestRepository,
  second: PullRequestRepository,
  { folder, viewer }: Viewpoint,
): PullRequestRepository {
  // The second takes over only if its root is exactly the folder and the first's isn't. With three
  // copies the first argument is already a merged one, and its root is that of the copy that has
  // won so far.
  const isSecond = second.root === folder && first.root !== folder
  const [main, other] = isSecond ? [second, first] : [first, second]
  const states = [main.state, other.state]
  // The better state of the two counts: one ready copy makes the whole ready, and a problem shows
  // as the state only when both have one.
  const state = (['ready', 'loading'] as const).find((state) => states.includes(state)) ?? 'problem'
  const paths = new Set(main.worktrees.map(({ path }) => path))
  return {
    ...main,
    state,
    problem: state === 'ready' ? null : (main.problem ?? other.problem),
    viewer: main.viewer ?? other.viewer ?? viewer,
    worktrees: [...main.worktrees, ...other.worktrees.filter(({ path }) => !paths.has(path))],
    sourceRoots: [...new Set([...main.sourceRoots, ...other.sourceRoots])],
    pullRequests: mergePullRequests(main.pullRequests, other.pullRequests),
  }
}

interface Merging extends Viewpoint {
  /** The conversation for repositories that aren't on this computer. */
  threadId: string
}

/**
 * The prefix keeps this root apart from folder paths, and with no `sourceRoots` it isn't taken for
 * the person's folder. It is ready at once, as its pull requests come from the account's list.
 */
const elsewhere = (name: string, { viewer, threadId }: Merging): PullRequestRepository => ({
  ...named(name, name),
  root: `github:${name}`,
  ...{ local: false, sourceRoots: [], threadId, worktrees: [] },
  ...{ state: 'ready', problem: null, viewer, pullRequests: [], page: null },
})

export function mergePullRequestRepositories(
  repositories: readonly PullRequestRepository[],
  accountPulls: readonly PullRequestSummary[],
  view: Merging,
): PullRequestRepository[] {
  // Local copies are joined by name first, then the account's pull requests are added to them.
  // Repositories without a usable name skip both steps and are only sorted in at the end.
  const merged = new Map<string, PullRequestRepository>()
  const unnamed: PullRequestRepository[] = []
  for (const repository of repositories) {
    const key = nameKey(repository.name)
    const known = key && merged.get(key)
    if (!key) unnamed.push(repository)
    else merged.set(key, known ? mergeCopies(known, repository, view) : repository)
  }
  for (const [key, pulls] of groupBy(accountPulls, ({ repo }) => nameKey(repo ?? null))) {
    // These pull requests name no repository that could be read, so there is no entry to put them
    // in.
    if (key === null) continue
    // The assertions hold because a key that isn't null was made from this very name. The spelling
    // is that of the group's first pull request, not the lowered key.
    const known = merged.get(key) ?? elsewhere(splitRepoName(pulls[0]!.repo!).full!, view)
    // `repo` has served its purpose once the pull request stands under its repository.
    const own = pulls.map(({ repo: _, ...pull }) => pull)
    merged.set(key, {
      ...known,
      // This list stands in for the repository's own, if that has failed.
      ...(known.state === 'problem' && { state: 'ready' as const, problem: null }),
      viewer: known.viewer ?? view.viewer,
      pullRequests: mergePullRequests(known.pullRequests, own),
    })
  }
  return sortPullRequestRepositories([...merged.values(), ...unnamed], view)
}

// In their order ---------------------------------------------------------------------------------------------------------

/** What is true of a first. */
const truthFirst = (a: boolean, b: boolean) => Number(b) - Number(a)

/**
 * The viewer's own account comes first, the rest by the alphabet. For the viewer "Ann", "ann"
 * precedes "abc", though "abc" would sort earlier. Two equal accounts, or two nulls, give 0 and
 * leave the choice to the next rule.
 */
function byAccount(a: string | null, b: string | null, viewer: string | null): number {
  const own = viewer?.trim().toLowerCase() ?? null
  return truthFirst(a !== null && a === own, b !== null && b === own) || (a ?? '').localeCompare(b ?? '')
}

/** They come in the order of their changes. */
const latest = ({ pullRequests: [first] }: PullRequestRepository) => (first ? lastChange(first) : '')

/**
 * Each rule decides only where those before it give 0, so their order is the ranking: the person's
 * folder, having an account, whose account, number of pull requests, latest change, and then the
 * name. The input array stays as it was.
 */
export const sortPullRequestRepositories = (
  repositories: readonly PullRequestRepository[],
  { viewer, folder }: Viewpoint,
): PullRequestRepository[] =>
  repositories.toSorted((a, b) => {
    const [first, second] = [accountKey(a), accountKey(b)]
    return (
      truthFirst(holdsFolder(a, folder), holdsFolder(b, folder)) ||
      truthFirst(first !== null, second !== null) ||
      byAccount(first, second, viewer) ||
      b.pullRequests.length - a.pullRequests.length ||
      truthFirst(latest(a) > latest(b), latest(b) > latest(a)) ||
      (a.name ?? a.root).localeCompare(b.name ?? b.root)
    )
  })

export function groupPullRequestsByAccount(
  repositories: readonly PullRequestRepository[],
  { viewer, folder }: Viewpoint,
): PullRequestAccountGroup[] {
  // Repositories without an account share the one group `localGroup`. Every group has at least one
  // member, so `own[0]` exists, and its spelling of the account is the one shown.
  const groups = [...groupBy(repositories, (one) => accountKey(one) ?? localGroup)].map(([id, own]) => ({
    id,
    account: accountOf(own[0]!),
    repositories: own,
    pullCount: own.reduce((sum, { pullRequests }) => sum + pullRequests.length, 0),
    isHere: own.some((one) => holdsFolder(one, folder)),
  }))
  // Undefined without a viewer, which equals no group's id, so that rule then decides nothing.
  const own = viewer?.trim().toLowerCase()
  return groups
    .sort(
      (a, b) =>
        truthFirst(a.isHere, b.isHere) ||
        truthFirst(a.account !== null, b.account !== null) ||
        truthFirst(a.id === own, b.id === own) ||
        b.pullCount - a.pullCount ||
        a.id.localeCompare(b.id),
    )
    .map(({ isHere: _, ...group }) => group)
}
