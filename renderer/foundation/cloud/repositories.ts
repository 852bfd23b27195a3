/** Which repositories the cloud may fetch from the code host: each is bound to an installation of the application there. */
import { z } from '#core/schema.ts'
import { orElse, read, record, wordsOrEmpty, wordsOrNull } from '#core/records/open.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { askPlatform, type PlatformHost } from './call.ts'

const GitHubBinding = record(() => ({ repo: wordsOrEmpty, installationId: wordsOrEmpty, account: wordsOrNull }))
export type GitHubBinding = z.output<typeof GitHubBinding>

/**
 * A list that can't be read counts as empty, which is not the null of a failed request.
 */
const Bindings = record(() => ({ bindings: orElse(z.array(GitHubBinding), []) }))
const path = '/api/integrations/github/bindings'

/** Null when nobody says. */
export async function loadGitHubBindings(host: PlatformHost): Promise<GitHubBinding[] | null> {
  const answer = await askPlatform(host, 'GET', path)
  // Null and an empty list differ: with null, `ensureGitHubBindings` gives up at once; with an
  // empty list it still looks for an installation.
  return answer?.status === 200 ? (read(Bindings, answer.body)?.bindings ?? null) : null
}

/**
 * Letter case doesn't count: `Acme/Site` is `acme/site`. A missing account matches nothing.
 */
const isSame = (a: string, b: string | null | undefined) => a.toLowerCase() === b?.toLowerCase()

/** Answers the first repository that can't be fetched; null when all can. */
export async function ensureGitHubBindings(host: PlatformHost, repos: readonly string[]): Promise<string | null> {
  if (repos.length === 0) return null
  const bindings = await loadGitHubBindings(host)
  if (!bindings) return repos[0]!
  for (const repo of repos) {
    // Already bound, so nothing is sent.
    if (bindings.some((binding) => isSame(repo, binding.repo))) continue
    const owner = repo.split('/', 1)[0]!
    // The installation of the repository's owner goes first: for `acme/site`, a binding with the
    // account `Acme`. Failing that, the first binding lends its own.
    const { installationId } = bindings.find(({ account }) => isSame(owner, account)) ?? bindings[0] ?? {}
    // Undefined without any bindings, empty when the chosen one names no installation.
    if (!installationId) return repo
    const answer = await askPlatform(host, 'POST', path, { body: { installationId, repo } })
    // Stops at the first refusal. Repositories bound earlier in the loop stay bound.
    if (!answer || !isDone(answer)) return repo
  }
  return null
}

const Installed = record(() => ({ repositories: z.array(record(() => ({ fullName: z.string() }))) }))

/** Those that an environment can be made with. */
export async function listRepositoryChoices(host: PlatformHost): Promise<string[]> {
  const bindings = (await loadGitHubBindings(host)) ?? []
  const bound = bindings.flatMap(({ repo }) => repo || [])
  // Only the first installation found is asked for its repositories; those bound through others
  // come from `bound`.
  const installation = bindings.find(({ installationId }) => installationId)?.installationId
  if (!installation) return [...new Set(bound)]
  const query = `installationId=${encodeURIComponent(installation)}`
  const answer = await askPlatform(host, 'GET', `/api/integrations/github/installations/repositories?${query}`)
  // When this request fails, the bound ones are still offered.
  const installed = read(Installed, answer?.body)?.repositories.map(({ fullName }) => fullName) ?? []
  return [...new Set([...installed, ...bound])].sort((a, b) => a.localeCompare(b))
}
