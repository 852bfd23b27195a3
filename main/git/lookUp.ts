/** Finds the pull request that a person names by its number or address, and what this computer has of it. */
import { parsePullRequestRef, repoOfPullRequest } from '#core/pullRequests/names.ts'
import { ghEnvironment } from '#core/pullRequests/queries.ts'
import { flagOrNone, parseJson, read, record, words } from '#core/records/open.ts'
import type { PullRequestLookup } from '#core/records/pullRequests.ts'
import { BranchName } from '#core/records/worktrees.ts'
import { z } from '#core/schema.ts'
import type { Tools } from '#main/run/tool.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { messageOf } from './messages.ts'
import type { Repositories } from './repository.ts'

export interface LookUpNeeds {
  tools: Tools
  repositories: Repositories
}

const Found = record(() => ({
  number: z.int().min(1),
  title: words,
  url: words,
  state: words,
  headRefName: BranchName,
  headRefOid: z.string().regex(/^[\da-f]+$/),
  isCrossRepository: flagOrNone,
}))

const fields = 'number,title,url,state,headRefName,headRefOid,isCrossRepository'

const unavailable = (message = ''): PullRequestLookup => ({ kind: 'unavailable', message })

export function createLookUp({ tools, repositories }: LookUpNeeds) {
  const { resolveRepository, listRemotes, isValidBranchName, refExists, contains } = repositories

  async function lookUpPullRequest(
    window: WindowContext,
    text: string,
    named: string | null,
  ): Promise<PullRequestLookup> {
    const asked = parsePullRequestRef(text)
    if (!asked) return { kind: 'invalid' }
    const repository = await resolveRepository(window, named)
    if (!repository) return unavailable()
    const { main, worktrees } = repository
    const run = await tools.run('gh', ['pr', 'view', `${asked.number}`, '--json', fields], {
      folder: main,
      environment: ghEnvironment,
      limitMs: 30_000,
    })
    if (!run.ok) return unavailable(messageOf(run))
    const found = read(Found, parseJson(run.stdout))
    if (found?.number !== asked.number) return unavailable()
    // The address may name another repository, whose pull request of that number is another one.
    const repo = repoOfPullRequest(found.url)?.toLowerCase()
    if (asked.repo && asked.repo.toLowerCase() !== repo) return unavailable()

    const { number, title, url, state, headRefName: branch } = found
    const crossRepository = found.isCrossRepository === true
    const remotes = await listRemotes(main)
    const own = `refs/heads/${branch}`
    const local = (await isValidBranchName(main, branch)) && (await refExists(main, own))
    // What a fork calls its branch says nothing of ours of the same name.
    const shown = worktrees.find(({ branch: own }) =>
      crossRepository ? own?.startsWith(`pr-${number}-`) : own === branch,
    )
    return {
      kind: 'found',
      ...{ number, title, url, state, branch, crossRepository },
      worktree: shown?.path ?? null,
      local,
      isBehind: local && !crossRepository && !(await contains(main, own, found.headRefOid)),
      remote: remotes.includes('origin') ? 'origin' : (remotes[0] ?? null),
    }
  }

  return { lookUpPullRequest }
}
