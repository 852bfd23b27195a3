/** Reads the open pull requests that concern the person: of the repositories they work in, and of their account. */
import { type Clock, systemClock } from '#core/clock.ts'
import type { GhAnswer, PullRequestList, PullRequestSummary } from '#core/records/pullRequests.ts'
import type { StoreApi } from 'zustand/vanilla'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { supportsWorktrees } from '#renderer/foundation/workspace/worktrees.ts'
import { type FoundRepository, findRepositories, inBatches, type Search, workingThreads } from './findRepositories.ts'
import { listOfAccount, listOfRepository, noAnswer } from './listings.ts'
import { holdsFolder, mergePullRequestRepositories, mergePullRequests, named } from './merge.ts'
import { PullRequestStore } from './state.ts'
import type { MergedPullRequest, PullRequestRepository, PullRequestStoreState } from './types.ts'

export interface LoadRequest extends Search {
  /** Asks the code host again, whatever the host still knows. */
  force?: boolean
}

const atOnce = 2
/** So that the start of a window doesn't look into everything. */
const threadsAtFirst = 4
/** So long the code host's lists may still name what was merged. */
const mergedMs = 60_000

/** What was known of it goes on showing. */
function recordOf(root: string, found: FoundRepository, { repositories, viewer }: PullRequestStoreState) {
  // Goes by `holdsFolder` and not by `root` alone: two checkouts of one repository are shown as
  // one entry, which keeps the other's root only in `sourceRoots`. Both still find their earlier
  // name, viewer and pull requests here.
  const known = repositories.find((one) => one.local && holdsFolder(one, root))
  return {
    ...named(known?.name ?? null, root),
    ...{ root, local: true, sourceRoots: [root], threadId: found.threadId ?? '', worktrees: found.worktrees },
    ...{ state: 'loading', problem: null, viewer: known?.viewer ?? viewer },
    ...{ pullRequests: known?.pullRequests ?? [], page: known?.page ?? null },
  } satisfies PullRequestRepository
}

function answered(record: PullRequestRepository, answer: GhAnswer<PullRequestList>): PullRequestRepository {
  // The earlier pull requests go, but the name stays. With it the merge can still match the
  // account's list to this record, which then stands in for the failed one.
  if (!answer.ok) return { ...record, state: 'problem', problem: answer.problem, pullRequests: [] }
  const { repo = null, viewer, pullRequests, page } = answer.value
  // The answer's name replaces the remembered one, and `id` is derived anew from it. Without a
  // name, `id` falls back to the root.
  return {
    ...{ ...record, ...named(repo, record.root), state: 'ready', problem: null },
    ...{ viewer: viewer ?? record.viewer, pullRequests, page },
  }
}

/**
 * Loads, further pages and settled merges all work on the same four variables and write their
 * repositories through `put`. The state lives in the closure, so each loader has its own, while
 * the store may be read by others.
 */
export function createPullRequestLoader(store: StoreApi<PullRequestStoreState>, clock: Clock = systemClock) {
  const state = store.getState
  // Raised by each `load`. Whoever awaits something compares it afterwards and drops the result if
  // a newer load has begun, so a slow old answer can't overwrite a new one.
  let generation = 0
  let last: LoadRequest | null = null
  /** The conversation for what belongs to no repository here. */
  let anchor: string | null = null
  let merged: (MergedPullRequest & { at: number })[] = []

  const isOpen = (repository: PullRequestRepository, number: number) =>
    !merged.some((one) => one.number === number && holdsFolder(repository, one.root))

  function put(repositories: readonly PullRequestRepository[], more: Partial<PullRequestStoreState> = {}) {
    // Old entries are dropped here and not by a timer. One settled at 5,000 ms still hides its
    // pull request at 64,999 and is forgotten by the first `put` from 65,000 on.
    merged = merged.filter(({ at }) => clock.elapsed() - at < mergedMs)
    const open = repositories.map((one) => {
      const pullRequests = one.pullRequests.filter(({ number }) => isOpen(one, number))
      // An entry that loses nothing keeps its identity, so a comparison by reference sees no
      // change in it.
      return pullRequests.length === one.pullRequests.length ? one : { ...one, pullRequests }
    })
    store.setState({ ...more, repositories: open })
  }

  // Read at each call, since `last`, `anchor` and the viewer change while a load is under way. An
  // empty `threadId` means that there is no conversation.
  const view = () => ({ viewer: state().viewer, folder: last?.folder ?? null, threadId: anchor ?? '' })

  async function load(request: LoadRequest): Promise<void> {
    const own = ++generation
    const isLatest = () => own === generation
    const { api, folder, force = false } = request
    // Set before the first await, so that `loadOnce` and `reload` know of this load while it is
    // still running.
    last = request
    store.setState({
      ...{ status: 'loading', loadingMore: null, loadMoreProblem: null },
      ...{ accountProblem: null, accountWarning: null },
    })
    if (!api.worktrees && !(await supportsWorktrees(api))) {
      if (isLatest()) store.setState({ status: 'unsupported', repositories: [], loadedAt: clock.now() })
      return
    }
    const found = await findRepositories(request)
    if (!isLatest()) return

    const records = new Map<string, PullRequestRepository>()
    for (const [root, one] of found.repositories) records.set(root, recordOf(root, one, state()))
    // First choice is the conversation of the window's own repository, but only if the folder is
    // the very key under which it was found. Next comes any repository with a conversation, and
    // last the person's first conversation.
    anchor = found.repositories.get(folder ?? '')?.threadId ?? null
    anchor ??= [...found.repositories.values()].find(({ threadId }) => threadId)?.threadId ?? found.first
    // Those of repositories elsewhere show on, until the account's list has come.
    let ofAccount: readonly PullRequestSummary[] = state()
      .repositories.filter(({ local }) => !local)
      .flatMap(({ name, pullRequests }) => pullRequests.map((pull) => ({ ...pull, repo: name! })))
    // Builds the whole list anew from `records` and `ofAccount` each time, so it doesn't matter
    // which answers come first. A viewer in `more` is used for the merge already, before the store
    // has it.
    const publish = (more: Partial<PullRequestStoreState> = {}) => {
      const { viewer } = { ...state(), ...more }
      const repositories = mergePullRequestRepositories([...records.values()], ofAccount, { ...view(), viewer })
      put(repositories, more)
    }
    publish()

    async function loadAccount() {
      const answer = await listOfAccount(api, anchor, { force })
      // No answer means that there was nobody to ask; the entries carried over from before then
      // stay.
      if (!answer || !isLatest()) return
      ofAccount = answer.ok ? answer.value.pullRequests : []
      // `ofAccount` is empty by now, so repositories known only from the account's list disappear
      // along with this problem being shown.
      if (!answer.ok) return publish({ accountProblem: answer.problem, accountPage: null })
      const { viewer, warning, page } = answer.value
      publish({ viewer: viewer ?? state().viewer, accountWarning: warning, accountPage: page })
    }
    const loadRepositories = () =>
      inBatches([...records.values()], atOnce, async (record) => {
        const answer = await listOfRepository(api, record, { force })
        if (!isLatest()) return
        const next = answered(record, answer)
        records.set(record.root, next)
        // A repository's answer only fills in a missing viewer; the account's answer may replace
        // one.
        publish({ viewer: state().viewer ?? next.viewer })
      })
    // Neither waits for the other, and each publishes as it goes. The status turns to ready only
    // after both.
    await Promise.all([loadAccount(), loadRepositories()])
    if (isLatest()) store.setState({ status: 'ready', loadedAt: clock.now() })
  }

  /** The next page of the account's list (null), or of a repository's. */
  async function loadMore(root: string | null): Promise<void> {
    const own = generation
    const before = state()
    const repository = before.repositories.find((one) => one.root === root)
    const page = root === null ? before.accountPage : repository?.page
    // One page at a time, for whichever list. Before the first load `last` is null and there is
    // nothing to continue.
    if (!last || before.loadingMore !== null || !page?.hasNextPage || !page.endCursor) return
    store.setState({ loadingMore: root ?? 'account', loadMoreProblem: null })

    const options = { after: page.endCursor }
    const { worktrees } = last.api
    const asked =
      root === null ? worktrees?.listAccountPullRequests(options) : worktrees?.listRepoPullRequests(root, options)
    const answer = (await asked?.catch(() => null)) ?? noAnswer
    // Leaving `loadingMore` alone is right here: the newer load has already reset it.
    if (own !== generation) return
    if (!answer.ok) return store.setState({ loadMoreProblem: answer.problem, loadingMore: null })

    const { pullRequests, warning, page: next } = answer.value
    // Read again after the wait, because `settle` may have taken something out in the meantime;
    // writing back `before` would undo that.
    const { repositories, accountWarning } = state()
    if (root === null) {
      const more = { loadingMore: null, accountPage: next, accountWarning: warning ?? accountWarning }
      return put(mergePullRequestRepositories(repositories, pullRequests, view()), more)
    }
    // What is already listed wins over a repeat on the new page, so a pull request that moved
    // between pages shows once.
    const add = (one: PullRequestRepository) =>
      one.root === root ? { ...one, page: next, pullRequests: mergePullRequests(one.pullRequests, pullRequests) } : one
    put(repositories.map(add), { loadingMore: null })
  }

  return {
    load,
    loadMore,
    /** For a window that has just opened: does nothing once anybody has loaded. */
    async loadOnce(request: LoadRequest): Promise<void> {
      // With nothing to look into, `last` stays null, and a later call can still do the first
      // load.
      if (last) return
      const threads = workingThreads(request.threads, request.scratchFolder).slice(0, threadsAtFirst)
      if (threads.length > 0 || request.folder || request.folders.length > 0) await load({ ...request, threads })
    },
    /** It is no longer listed, whatever the code host still says. */
    settle(pull: MergedPullRequest): void {
      // Kept as well as filtered out now: answers that arrive later pass through `put` too, and
      // would bring it back.
      merged.push({ ...pull, at: clock.elapsed() })
      put(state().repositories)
    },
    /** Something has happened to them. Nobody waits for a list that nobody has asked for. */
    async reload({ force = true } = {}): Promise<void> {
      if (!last) return
      store.setState({ status: 'loading' })
      const summaries = threadSummaries(last.api)
      await summaries.reload()
      // Takes all current conversations instead of those in `last`, which `loadOnce` may have cut
      // down to four.
      await load({ ...last, threads: [...summaries.store.getState().rows.values()], force })
    },
  }
}

export const pullRequests = createPullRequestLoader(PullRequestStore)

/**
 * A channel doesn't deliver to the object that posted, so a window never gets its own message. A
 * pull request means that it was merged; null means that the lists should be read again.
 */
const windows = new BroadcastChannel('ridavuz:pull-requests')
windows.onmessage = ({ data: merged }: MessageEvent<MergedPullRequest | null>) =>
  merged ? pullRequests.settle(merged) : void pullRequests.reload({ force: false })

/** This window has changed something at the code host. The others then share its answers. */
export async function reloadEverywhere(merged?: MergedPullRequest): Promise<void> {
  if (merged) {
    pullRequests.settle(merged)
    windows.postMessage(merged)
  }
  // The others are told only after this forced reload. They load with `force: false` and so can
  // use what the host has just fetched.
  await pullRequests.reload()
  windows.postMessage(null)
}
