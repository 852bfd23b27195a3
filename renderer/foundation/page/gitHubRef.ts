/** An issue or a pull request on GitHub. */
export interface GitHubRef {
  kind: 'issue' | 'pull'
  /** "owner/name" */
  repo: string
  number: number
  url: string
}

const refPath = /^\/([A-Za-z0-9][A-Za-z0-9-]{0,38}\/[\w.-]{1,100})\/(pull|issues)\/([1-9]\d*)\/?$/

/** What an address names, if it is the very page of one. */
export function parseGitHubRef(value: unknown): GitHubRef | null {
  if (typeof value !== 'string' || value.length > 500 || !URL.canParse(value.trim())) return null
  const { origin, username, password, pathname, search, hash } = new URL(value.trim())
  const [, repo, section, digits] = refPath.exec(pathname) ?? []
  const number = Number(digits)
  if (origin !== 'https://github.com' || username || password || !repo || !Number.isSafeInteger(number)) return null
  const url = `${origin}/${repo}/${section}/${number}${search}${hash}`
  return { kind: section === 'pull' ? 'pull' : 'issue', repo, number, url }
}
