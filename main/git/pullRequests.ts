/** Pull requests, by the code host's own command-line program and the person's sign-in there. */
import { parseAccountPullRequests, parseRepoPullRequests, tellsOfSaml } from '#core/pullRequests/lists.ts'
import { isRepoName } from '#core/pullRequests/names.ts'
import { classifyGhFailure, readGhRun } from '#core/pullRequests/problems.ts'
import {
  accountPullRequestsArgs,
  ghEnvironment,
  pullRequestChecksArgs,
  repoPullRequestsArgs,
} from '#core/pullRequests/queries.ts'
import { parsePullRequestChecks } from '#core/pullRequests/single.ts'
import type { Clock } from '#core/clock.ts'
import type {
  GhAnswer,
  GhProblem,
  PullRequestChecks,
  PullRequestDetailOptions,
  PullRequestList,
  PullRequestListOptions,
} from '#core/records/pullRequests.ts'
import type { Tools } from '#main/run/tool.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createGhCache } from './ghCache.ts'
import type { Repositories } from './repository.ts'

export interface PullRequestsNeeds {
  tools: Tools
  clock: Clock
  repositories: Repositories
  /** The person's home folder. */
  home: string
  /** Whether the person lets their account at the code host be asked. */
  ghAccountLookup(): boolean
}

const no = (kind: Exclude<GhProblem['kind'], 'unavailable'>) => ({ ok: false as const, problem: { kind } })

/**
 * All three questions share one cache, and so its limit on runs at once. The first part of each
 * key names the kind of question, so that a list and a detail can't be taken for each other.
 */
export function createPullRequests({ tools, clock, repositories, home, ghAccountLookup }: PullRequestsNeeds) {
  const { allowedRepository, resolveRepository } = repositories
  const cachedGhCall = createGhCache(clock)

  // Runs `gh` in a folder and lets `read` judge the outcome. A run that took longer than 30
  // seconds is told as a timeout without reading its output, which may have been cut off.
  async function ask<Value extends object>(
    folder: string,
    args: readonly string[],
    read: (run: { exitCode: number; output: string; errors: string }) => GhAnswer<Value>,
  ): Promise<GhAnswer<Value>> {
    const run = await tools.run('gh', args, { folder, environment: ghEnvironment, limitMs: 30_000 })
    return run.timedOut ? no('timeout') : read({ exitCode: run.exitCode, output: run.stdout, errors: run.stderr })
  }

  const list = (folder: string, args: readonly string[], parse: (output: string) => PullRequestList | null) =>
    ask(folder, args, (run): GhAnswer<PullRequestList> => {
      // The ordinary reading comes first; what follows is for runs that it doesn't accept.
      const answer = readGhRun(run, parse)
      if (answer.ok) return answer
      // It failed, and has a list all the same.
      const value = run.output.trim() ? parse(run.output) : null
      // With this cause even an empty list is kept, as the warning explains why entries are
      // lacking. For other failures a list must have at least one entry to be shown as partial:
      // none at all would look like there being no pull requests, so the failure itself is told.
      if (value && tellsOfSaml(run.errors)) return { ok: true, value: { ...value, warning: 'saml' } }
      return value?.pullRequests.length ? { ok: true, value: { ...value, warning: 'partial' } } : answer
    })

  async function accountPullRequests({ after, force }: PullRequestListOptions): Promise<GhAnswer<PullRequestList>> {
    // Asked before the cache, so that a list remembered from earlier isn't shown once the person
    // has forbidden the lookup.
    if (!ghAccountLookup()) return no('refused')
    // Each page has an entry of its own; the empty text stands for the first.
    return cachedGhCall(['account', after ?? ''], force, () =>
      list(home, accountPullRequestsArgs(after), parseAccountPullRequests),
    )
  }

  async function repoPullRequests(
    window: WindowContext,
    repository: string | null,
    { after, force }: PullRequestListOptions,
  ): Promise<GhAnswer<PullRequestList>> {
    // `resolveRepository` checks a named folder as well, but gives null for any reason. Asking
    // here first keeps "refused" apart from "not_github".
    if (repository !== null && !(await allowedRepository(window, repository))) return no('refused')
    const found = await resolveRepository(window, repository)
    if (!found) return no('not_github')
    // The key has the first worktree's folder, so questions from several worktrees of a repository
    // share an answer.
    return cachedGhCall(['repo', found.main, after ?? ''], force, () =>
      list(found.main, repoPullRequestsArgs(after), parseRepoPullRequests),
    )
  }

  async function loadPullRequestDetail(
    window: WindowContext,
    number: number,
    repository: string | null,
    slug: string | null,
    { force }: PullRequestDetailOptions,
  ): Promise<GhAnswer<PullRequestChecks>> {
    if (repository !== null && !(await allowedRepository(window, repository))) return no('refused')
    // Null doesn't stand for the window's own repository here, unlike for the list: the slug must
    // then say which one is meant.
    const found = repository === null ? null : await resolveRepository(window, repository)
    // An unusable slug counts as none, which does no harm as long as there is a folder.
    const name = slug !== null && isRepoName(slug) ? slug.trim() : null
    if (!found && !name) return no('not_github')
    // With a slug alone, `gh` needs no repository around it and runs in the home folder.
    const folder = found?.main ?? home
    // Folder and slug are both in the key, since the same number means another pull request
    // elsewhere.
    return cachedGhCall(['detail', folder, name ?? '', `${number}`], force, () =>
      ask(folder, pullRequestChecksArgs(number, name), (run): GhAnswer<PullRequestChecks> => {
        // Unlike for lists, any failed run is a failure, whatever it has put out.
        if (run.exitCode !== 0) return { ok: false, problem: classifyGhFailure(run) }
        return readGhRun(run, parsePullRequestChecks)
      }),
    )
  }

  return { accountPullRequests, repoPullRequests, loadPullRequestDetail }
}
