/** What shows of a pull request once it is opened up: its checks, its size, and what its author says. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { isRepoName, splitRepoName } from '#core/pullRequests/names.ts'
import { read, record, wordsOrNull } from '#core/records/open.ts'
import type { GhAnswer, PullRequestChecks } from '#core/records/pullRequests.ts'
import { z } from '#core/schema.ts'
import { gh, runOf } from '#renderer/review/integrateActions/codeHost.ts'
import { checksOf } from './listings.ts'
import type { PullRequestRepository } from './types.ts'

export interface PullRequestExtras {
  body: string | null
  additions: number | null
  deletions: number | null
  changedFiles: number | null
  /** Null where the code host wasn't asked for them. */
  unresolvedThreads: number | null
}

export type PullRequestDetail = PullRequestChecks & Partial<PullRequestExtras>

const limitMs = 30_000

const count = z.int().min(0).nullable().catch(null)
const Extras = record(() => ({
  ...{ body: wordsOrNull, additions: count, deletions: count, changedFiles: count },
  reviewThreads: record(() => ({ nodes: z.array(record(() => ({ isResolved: z.boolean() }))) }))
    .nullish()
    .catch(null),
}))
const InRepository = record(() => ({ data: record(() => ({ repository: record(() => ({ pullRequest: Extras })) })) }))

const query = `query($owner: String!, $name: String!, $number: Int!) { repository(owner: $owner, name: $name) {
  pullRequest(number: $number) { body additions deletions changedFiles reviewThreads(first: 100) { nodes { isResolved } } }
} }`.replace(/\s+/g, ' ')

function parse(output: string): unknown {
  try {
    return JSON.parse(output)
  } catch {
    return null
  }
}

/** Null when they can't be read, which nobody has to know. `name`: "owner/name", else that of the folder. */
export async function readPullRequestExtras(
  api: HostApi,
  threadId: string | null,
  number: number,
  name: string | null,
): Promise<PullRequestExtras | null> {
  if (!threadId) return null
  const { owner, repo } = splitRepoName(name !== null && isRepoName(name) ? name : '')
  const args = owner
    ? ['api', 'graphql', '-f', `query=${query}`, '-f', `owner=${owner}`, '-f', `name=${repo}`, '-F', `number=${number}`]
    : ['pr', 'view', `${number}`, '--json', 'body,additions,deletions,changedFiles']
  const run = runOf(await gh(api, threadId, args, { timeoutMs: limitMs }))
  if (run?.exitCode !== 0) return null
  const told = parse(run.output)
  const found = owner ? read(InRepository, told)?.data.repository.pullRequest : read(Extras, told)
  if (!found) return null
  const { reviewThreads, body, additions, deletions, changedFiles } = found
  const unresolvedThreads = reviewThreads?.nodes.filter(({ isResolved }) => !isResolved).length ?? null
  return { body: body ?? null, additions, deletions, changedFiles, unresolvedThreads }
}

/** `tell` gets the checks as soon as they are there, and once more with all the rest. */
export async function readPullRequestDetail(
  api: HostApi,
  repository: PullRequestRepository,
  { number, force, threadId }: { number: number; force: boolean; threadId: string | null },
  tell: (answer: GhAnswer<PullRequestDetail>) => void,
): Promise<void> {
  const checks = await checksOf(api, repository, number, force)
  tell(checks)
  if (!checks.ok) return
  const extras = await readPullRequestExtras(api, repository.threadId || threadId, number, repository.name)
  if (extras) tell({ ok: true, value: { ...checks.value, ...extras } })
}
