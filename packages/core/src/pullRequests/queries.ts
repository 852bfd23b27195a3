/** What the code host's command-line program `gh` is asked. Every entry is one argument. */
import { PullRequestCursor } from '#core/records/pullRequests.ts'
import type { MergeMethod } from './single.ts'

/** Joins the environment: it never asks anybody, and writes no colours. */
export const ghEnvironment: Readonly<Record<string, string>> = { GH_PROMPT_DISABLED: '1', NO_COLOR: '1' }

const onePullRequest = `
  number title url isDraft updatedAt headRefName headRefOid baseRefName isCrossRepository reviewDecision
  author { login } headRepositoryOwner { login } repository { nameWithOwner }
  reviewRequests(first: 10) { nodes { requestedReviewer { ... on User { login } ... on Team { slug name } } } }
  commits(last: 1) { nodes { commit { statusCheckRollup { state contexts(first: 30) { totalCount nodes {
    ... on CheckRun { status conclusion } ... on StatusContext { state }
  } } } } } }`

const page = 'pageInfo { hasNextPage endCursor }'

const accountQuery = `
  query($after: String) {
    viewer { login }
    search(query: "is:pr is:open involves:@me sort:updated-desc", type: ISSUE, first: 60, after: $after) {
      issueCount ${page} nodes { ... on PullRequest { ${onePullRequest} } }
    }
  }`

const repoQuery = `
  query($owner: String!, $name: String!, $after: String) {
    viewer { login }
    repository(owner: $owner, name: $name) {
      nameWithOwner
      pullRequests(states: OPEN, first: 30, after: $after, orderBy: { field: UPDATED_AT, direction: DESC }) {
        totalCount ${page} nodes { ${onePullRequest} }
      }
    }
  }`

const graphql = (query: string, variables: string[], after: string | null | undefined) => [
  'api',
  'graphql',
  '-f',
  `query=${query.replace(/\s+/g, ' ').trim()}`,
  ...variables,
  ...(PullRequestCursor.safeParse(after).success ? ['-f', `after=${after}`] : []),
]

/** Open pull requests that have to do with the person who is signed in. */
export const accountPullRequestsArgs = (after?: string | null) => graphql(accountQuery, [], after)

/** Those of the repository in which it runs: `gh` itself fills in which one that is. */
export const repoPullRequestsArgs = (after?: string | null) =>
  graphql(repoQuery, ['-F', 'owner={owner}', '-F', 'name={repo}'], after)

const checksFilter = `{
  mergeable, mergeStateStatus, headSha: .headRefOid,
  checks: (if .statusCheckRollup == null then null else [.statusCheckRollup[] | {
    name: (.name // .context // ""), workflow: (.workflowName // ""), status: (.status // ""),
    conclusion: (.conclusion // .state // ""), url: (.detailsUrl // .targetUrl // "")
  }] end)
}`.replace(/\s+/g, ' ')

/** `repo` is "owner/name"; without it, that of the folder. */
export const pullRequestChecksArgs = (number: number, repo: string | null) => [
  'pr',
  'view',
  `${number}`,
  ...(repo === null ? [] : ['-R', repo]),
  ...['--json', 'mergeable,mergeStateStatus,headRefOid,statusCheckRollup', '--jq', checksFilter],
]

const viewFields = [
  ...['number', 'url', 'title', 'state', 'isDraft', 'mergeable', 'mergeStateStatus', 'reviewDecision'],
  ...['headRefName', 'baseRefName', 'statusCheckRollup'],
]

/** The pull request of a branch. */
export const pullRequestViewArgs = (branch: string) => ['pr', 'view', branch, '--json', viewFields.join(',')]

/** Which ways of merging the repository allows. */
export const mergeMethodsArgs = ['repo', 'view', '--json', 'mergeCommitAllowed,squashMergeAllowed,rebaseMergeAllowed']

export interface NewPullRequest {
  /** The branch that is to be taken. */
  head: string
  title: string
  body: string
  /** Where it is to go; else where the repository takes changes by itself. */
  base?: string | undefined
  draft?: boolean | undefined
}

export const createPullRequestArgs = ({ head, title, body, base, draft }: NewPullRequest) => [
  ...['pr', 'create', '--head', head],
  ...(base ? ['--base', base] : []),
  ...(draft ? ['--draft'] : []),
  ...['--title', title, '--body', body],
]

/** With `headSha`, only what the person has seen is merged: others may have pushed more since. */
export const mergePullRequestArgs = (number: number, method: MergeMethod, headSha?: string | null) => [
  ...['pr', 'merge', `${number}`, `--${method}`],
  ...(headSha ? ['--match-head-commit', headSha] : []),
]
