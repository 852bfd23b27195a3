/** Names of repositories at the code host, and what a person writes to name a pull request. */

const part = '[A-Za-z0-9][A-Za-z0-9_.-]*'
const repoName = new RegExp(`^${part}/${part}$`)

/** Whether a text is "owner/name". */
export const isRepoName = (text: string) => repoName.test(text.trim())

export interface RepoName {
  owner: string | null
  repo: string | null
  /** "owner/name"; null when the text names no owner. */
  full: string | null
}

export function splitRepoName(text: string): RepoName {
  const whole = text.trim()
  const [owner, repo, ...more] = whole.split('/').map((one) => one.trim())
  if (owner && repo && more.length === 0) return { owner, repo, full: `${owner}/${repo}` }
  return { owner: null, repo: whole || null, full: null }
}

export interface PullRequestRef {
  number: number
  /** "owner/name", when it was named by its address. */
  repo: string | null
}

const name = '[\\w.-]+'
const reference = new RegExp(`^(?:#?|https://github\\.com/(${name}/${name})/pull/)([0-9]{1,7})(?=$|[/?#])(.*)$`, 's')

/** A number, with or without its "#", or a whole address. */
export function parsePullRequestRef(text: string): PullRequestRef | null {
  const [, repo = null, digits, more] = reference.exec(text.trim()) ?? []
  const number = Number(digits)
  return number > 0 && (repo !== null || !more) ? { number, repo } : null
}

/** The repository that a pull request's own address names. */
export const repoOfPullRequest = (url: string) => parsePullRequestRef(url)?.repo ?? null
