/** Reads the lists of pull requests that the code host answers. One wrong entry takes nothing from the others. */
import type { PullRequestList, PullRequestPage, PullRequestSummary } from '#core/records/pullRequests.ts'
import { PullRequestCursor } from '#core/records/pullRequests.ts'
import { flagOrNull, lenient, orNull, parseJson, read, record, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import { summarizeCheckRollup } from './checks.ts'
import { isRepoName } from './names.ts'

const Person = late(() => record(() => ({ login: wordsOrNull })).nullish())

const Check = record(() => ({ status: wordsOrNull, conclusion: wordsOrNull, state: wordsOrNull }))

const Rollup = record(() => ({
  state: wordsOrNull,
  contexts: record(() => ({ totalCount: orNull(z.number()), nodes: z.array(Check).nullish() })).nullish(),
}))

const Node = record(() => ({
  number: z.int().min(1),
  title: wordsOrNull,
  url: wordsOrNull,
  isDraft: flagOrNull,
  updatedAt: wordsOrNull,
  headRefName: wordsOrNull,
  headRefOid: wordsOrNull,
  baseRefName: wordsOrNull,
  isCrossRepository: flagOrNull,
  reviewDecision: wordsOrNull,
  author: Person,
  headRepositoryOwner: Person,
  repository: record(() => ({ nameWithOwner: wordsOrNull })).nullish(),
  reviewRequests: record(() => ({
    nodes: z
      .array(
        record(() => ({
          requestedReviewer: record(() => ({ login: wordsOrNull, slug: wordsOrNull, name: wordsOrNull })).nullish(),
        })),
      )
      .nullish(),
  })).nullish(),
  commits: record(() => ({
    nodes: z
      .array(record(() => ({ commit: record(() => ({ statusCheckRollup: Rollup.nullish() })).nullish() })))
      .nullish(),
  })).nullish(),
}))

const reviews: Record<string, PullRequestSummary['review']> = {
  APPROVED: 'approved',
  CHANGES_REQUESTED: 'changes_requested',
  REVIEW_REQUIRED: 'review_required',
}

/** Only a secure address may become a link. */
export const secureUrl = (url: string | null | undefined) => (url && /^https:\/\//i.test(url) ? url : null)

export function parsePullRequestNode(value: unknown): (PullRequestSummary & { repo: string }) | null {
  const node = read(Node, value)
  if (!node) return null
  const rollup = node.commits?.nodes?.at(-1)?.commit?.statusCheckRollup
  const contexts = rollup?.contexts
  const nodes = contexts?.nodes?.map((check) => ({ ...check, conclusion: check.conclusion ?? check.state })) ?? []
  return {
    repo: node.repository?.nameWithOwner?.trim() ?? '',
    number: node.number,
    title: node.title ?? '',
    url: secureUrl(node.url),
    draft: node.isDraft === true,
    author: node.author?.login ?? null,
    head: node.headRefName ?? null,
    crossRepository: node.isCrossRepository ?? null,
    headOwner: node.headRepositoryOwner?.login ?? null,
    headSha: node.headRefOid ?? null,
    base: node.baseRefName ?? null,
    review: reviews[node.reviewDecision?.toUpperCase() ?? ''] ?? 'none',
    updatedAt: node.updatedAt ?? null,
    requested: (node.reviewRequests?.nodes ?? []).flatMap(({ requestedReviewer: asked }) => {
      const name = asked?.login || asked?.slug || asked?.name
      return name ? [name] : []
    }),
    checks: summarizeCheckRollup(
      rollup && { state: rollup.state, contexts: { totalCount: contexts?.totalCount, nodes } },
    ),
  }
}

const Page = late(() => record(() => ({ hasNextPage: flagOrNull, endCursor: wordsOrNull })).nullish())
const Errors = late(() => orNull(z.array(record(() => ({ message: wordsOrNull })))))
const Viewer = late(() => orNull(record(() => ({ login: wordsOrNull }))))
const Nodes = late(() => lenient(z.unknown()).nullish())

const AccountAnswer = record(() => ({
  data: record(() => ({
    viewer: Viewer,
    search: record(() => ({ issueCount: orNull(z.number()), pageInfo: Page, nodes: Nodes })),
  })),
  errors: Errors,
}))

const RepoAnswer = record(() => ({
  data: record(() => ({
    viewer: Viewer,
    repository: record(() => ({
      nameWithOwner: wordsOrNull,
      pullRequests: record(() => ({ totalCount: orNull(z.number()), pageInfo: Page, nodes: Nodes })),
    })),
  })),
  errors: Errors,
}))

/** Null when the text is no such list. */
export function parseAccountPullRequests(text: string): PullRequestList | null {
  const answer = read(AccountAnswer, parseJson(text))
  if (!answer) return null
  const { viewer, search } = answer.data
  return {
    viewer: viewer?.login?.trim() || null,
    pullRequests: readNodes(search.nodes).filter(({ repo }) => isRepoName(repo)),
    page: readPage(search.issueCount, search.pageInfo),
    warning: warningOf(answer.errors),
  }
}

/** Null when the text is no such list. */
export function parseRepoPullRequests(text: string): PullRequestList | null {
  const answer = read(RepoAnswer, parseJson(text))
  if (!answer) return null
  const { viewer, repository } = answer.data
  const name = repository.nameWithOwner?.trim() ?? ''
  return {
    viewer: viewer?.login?.trim() || null,
    repo: isRepoName(name) ? name : null,
    pullRequests: readNodes(repository.pullRequests.nodes).map(({ repo: _, ...pullRequest }) => pullRequest),
    page: readPage(repository.pullRequests.totalCount, repository.pullRequests.pageInfo),
    warning: warningOf(answer.errors),
  }
}

const readNodes = (nodes: readonly unknown[] | null | undefined) =>
  (nodes ?? []).flatMap((node) => parsePullRequestNode(node) ?? [])

function readPage(total: number | null | undefined, info: z.output<typeof Page>): PullRequestPage {
  const endCursor = read(PullRequestCursor, info?.endCursor)
  return { total: total ?? null, hasNextPage: info?.hasNextPage === true && endCursor !== null, endCursor }
}

/** An organization wants a sign-in of its own. */
export const tellsOfSaml = (text: string) => /\bSAML\b|single sign-on/i.test(text)

function warningOf(errors: z.output<typeof Errors>): PullRequestList['warning'] {
  if (!errors?.length) return null
  return errors.some(({ message }) => tellsOfSaml(message ?? '')) ? 'saml' : 'partial'
}
