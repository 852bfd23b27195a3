/** Links to the code host: a pull request or an issue, and the names of repositories in all the forms they come in. */
import { parseUrl } from '#core/web.ts'
import { isRecord } from '#core/records/open.ts'

const host = 'github.com'
/**
 * At most 39 characters, and the first may not be a hyphen, so "-ann/app" is no repository.
 */
const owner = '[A-Za-z0-9][A-Za-z0-9-]{0,38}'
const repository = '[A-Za-z0-9._-]{1,100}'
/**
 * Anchored at both ends: "/ann/app/pull/12/" passes, "/ann/app/pull/12/files" doesn't. A number
 * with a leading zero, such as 012, is refused.
 */
const linkPath = new RegExp(`^/(${owner}/${repository})/(pull|issues)/([1-9][0-9]*)/?$`)
const repositoryName = new RegExp(`^${owner}/${repository}$`)
const repositoryPrefix = /^(?:git@github\.com:|ssh:\/\/git@github\.com\/|https?:\/\/github\.com\/)/i

export interface CodeHostLink {
  kind: 'pull' | 'issue'
  /** "owner/name" */
  repo: string
  number: number
  url: string
}

/**
 * The address is rebuilt from its parts, so one link has one spelling: "/issues/3/" comes back as
 * "/issues/3". Query and fragment are kept.
 */
export function parseCodeHostLink(text: unknown): CodeHostLink | null {
  if (typeof text !== 'string' || !text.trim() || text.length > 500) return null
  const url = parseUrl(text.trim())
  if (url?.protocol !== 'https:' || url.hostname !== host || url.username || url.password || url.port) return null
  const [, repo = '', kind, digits] = linkPath.exec(url.pathname) ?? []
  const number = Number(digits)
  // Without a match kind is undefined. A number too long to be held exactly is refused, since
  // rounding would point to another pull request.
  if (!kind || !Number.isSafeInteger(number)) return null
  return {
    kind: kind === 'pull' ? 'pull' : 'issue',
    repo,
    number,
    url: `https://${host}/${repo}/${kind}/${number}${url.search}${url.hash}`,
  }
}

/**
 * Drops query and fragment, unlike parseCodeHostLink, so links to different places of one pull
 * request come out equal.
 */
export function pullRequestLink(text: unknown): { repository: string; number: number; url: string } | null {
  const link = parseCodeHostLink(text)
  if (link?.kind !== 'pull') return null
  const { repo, number } = link
  return { repository: repo, number, url: `https://${host}/${repo}/pull/${number}` }
}

/** "owner/name" from an address to clone, a name, or the code host's own record. */
export function normalizeRepositoryName(value: unknown): string | null {
  const name = repositoryText(value)
    ?.trim()
    .replace(repositoryPrefix, '')
    .replace(/\.git$/i, '')
  return name && repositoryName.test(name) ? name : null
}

/**
 * A full_name wins over owner and name. A name without an owner is returned bare and then fails
 * the pattern in normalizeRepositoryName.
 */
function repositoryText(value: unknown): string | null {
  if (typeof value === 'string') return value
  if (!isRecord(value)) return null
  if (typeof value.full_name === 'string') return value.full_name
  if (typeof value.name !== 'string') return null
  const owner = isRecord(value.owner) ? value.owner.login : value.owner
  return typeof owner === 'string' ? `${owner}/${value.name}` : value.name
}

export const isCommitId = (value: unknown): value is string =>
  typeof value === 'string' && /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/i.test(value)
