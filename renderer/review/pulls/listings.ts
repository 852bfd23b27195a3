/** What the code host says of open pull requests: by the host, or by a command of the Engine where there is no such host. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { parseAccountPullRequests, parseRepoPullRequests } from '#core/pullRequests/lists.ts'
import { isRepoName } from '#core/pullRequests/names.ts'
import { readGhRun } from '#core/pullRequests/problems.ts'
import { accountPullRequestsArgs, pullRequestChecksArgs, repoPullRequestsArgs } from '#core/pullRequests/queries.ts'
import { parsePullRequestChecks } from '#core/pullRequests/single.ts'
import type {
  GhAnswer,
  PullRequestChecks,
  PullRequestList,
  PullRequestListOptions,
} from '#core/records/pullRequests.ts'
import { gh, runOf } from '#renderer/review/integrateActions/codeHost.ts'
import type { PullRequestRepository } from './types.ts'

export type Listing = Promise<GhAnswer<PullRequestList>>

const limitMs = 60_000

/**
 * Stands for every case without an answer: no conversation to run in, no usable run, or a host
 * call that rejects. Callers thus handle one shape and need no catch for the host.
 */
export const noAnswer = { ok: false, problem: { kind: 'unavailable', message: '' } } as const

async function askByJob<Value extends object>(
  api: HostApi,
  threadId: string | null,
  args: readonly string[],
  parse: (output: string) => Value | null,
): Promise<GhAnswer<Value>> {
  // The command needs a conversation to run in. Without one, nothing is started and the caller
  // gets `noAnswer`.
  const run = threadId ? runOf(await gh(api, threadId, args, { timeoutMs: limitMs })) : null
  return run ? readGhRun(run, parse) : noAnswer
}

/** Null: there is nobody to ask. */
export function listOfAccount(api: HostApi, threadId: string | null, options: PullRequestListOptions): Listing | null {
  if (api.worktrees) return api.worktrees.listAccountPullRequests(options).catch(() => noAnswer)
  // The command is built without `options`, so `force` and `after` have an effect only when the
  // host does the asking.
  return threadId ? askByJob(api, threadId, accountPullRequestsArgs(), parseAccountPullRequests) : null
}

type Where = Pick<PullRequestRepository, 'root' | 'threadId'>

export const listOfRepository = (api: HostApi, { root, threadId }: Where, options: PullRequestListOptions): Listing =>
  api.worktrees
    ? api.worktrees.listRepoPullRequests(root, options).catch(() => noAnswer)
    : askByJob(api, threadId, repoPullRequestsArgs(), parseRepoPullRequests)

/** One that isn't on this computer is asked for by its name. */
export function checksOf(
  api: HostApi,
  { root, threadId, local, name }: PullRequestRepository,
  number: number,
  force: boolean,
): Promise<GhAnswer<PullRequestChecks>> {
  // Null for a local repository, which the host finds by `root` instead. A remote one has a `root`
  // that is no folder, so the host gets null for it and the name has to do. A name that isn't well
  // formed is dropped rather than passed on.
  const repo = !local && name && isRepoName(name) ? name : null
  return api.worktrees
    ? api.worktrees.readPullRequestDetail(number, local ? root : null, repo, { force }).catch(() => noAnswer)
    : askByJob(api, threadId, pullRequestChecksArgs(number, repo), parsePullRequestChecks)
}
