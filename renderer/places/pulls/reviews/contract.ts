/**
 * What makes a workflow of reviews safe: the job that reads what strangers have written can post nothing, the one that posts
 * has no key, and neither approves anything.
 */
import { load } from 'js-yaml'
import { isRecord } from '#core/records/open.ts'
import { REVIEW_PROVIDERS } from './providers.ts'

export type Violation =
  | 'unreadable'
  | 'missing_two_job_split'
  | 'extra_job_not_allowed'
  | 'top_level_permissions_not_empty'
  | 'pull_request_target_forbidden'
  | 'review_job_not_read_only'
  | 'review_job_direct_post'
  | 'untrusted_action_uses'
  | 'unexpected_run_step'
  | 'review_job_unconditional_secret'
  | 'publish_job_missing_needs'
  | 'publish_job_has_secret'
  | 'publish_job_excess_permissions'
  | 'publish_job_not_trusted_action'
  | 'non_advisory_review_event'

/**
 * Compared letter by letter. For a pull request from a fork the head repository is another one, so
 * the condition is false there.
 */
const sameRepository = 'github.event.pull_request.head.repo.full_name == github.repository'

/** Everything that is written in it, keys too. */
function textsIn(value: unknown): string[] {
  // Keys are included because a name can stand there as well, such as that of a variable under
  // `env`.
  if (Array.isArray(value)) return value.flatMap(textsIn)
  if (isRecord(value)) return Object.entries(value).flatMap(([key, inner]) => [key, ...textsIn(inner)])
  return [String(value)]
}

/**
 * Makes mappings comparable whatever the order of their keys: `pull-requests: read` before
 * `contents: read` still gives [["contents","read"],["pull-requests","read"]].
 */
const sorted = (value: unknown) => (isRecord(value) ? JSON.stringify(Object.entries(value).sort()) : '')
const stepsOf = (job: Record<string, unknown>) => (Array.isArray(job.steps) ? job.steps.filter(isRecord) : [])

/** `action`: the one that reviews. */
export function checkReviewWorkflow(yaml: string, action: string): Violation[] {
  let workflow: unknown
  try {
    workflow = load(yaml)
  } catch {
    return ['unreadable']
  }
  if (!isRecord(workflow) || !isRecord(workflow.jobs)) return ['unreadable']
  const { review, publish, ...others } = workflow.jobs
  const all = textsIn(workflow)
  // Both jobs go through `demandSteps` and can break the same rule; the set names it once.
  const found = new Set<Violation>()
  // Notes a violation and goes on, so one call gives all of them.
  const demand = (holds: boolean, otherwise: Violation) => void (holds || found.add(otherwise))

  demand(isRecord(review) && isRecord(publish), 'missing_two_job_split')
  demand(Object.keys(others).length === 0, 'extra_job_not_allowed')
  // Has to be written out as an empty mapping; each job then has only the rights it asks for
  // itself.
  demand(sorted(workflow.permissions) === '[]', 'top_level_permissions_not_empty')
  demand(!all.some((text) => /\bpull_request_target\b/.test(text)), 'pull_request_target_forbidden')
  // Whole words in any case: "APPROVE" counts even in a step's name, "approved" doesn't. Comments
  // in the YAML are gone after parsing.
  demand(!all.some((text) => /\b(approve|request_changes|auto[-_]?approve)\b/i.test(text)), 'non_advisory_review_event')

  // A dot in the action's name would otherwise match any character in the pattern below.
  const escaped = action.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  function demandSteps(job: Record<string, unknown>, own: string, helpers: string, missing: Violation) {
    const uses = stepsOf(job).flatMap(({ uses }) => (uses === undefined ? [] : String(uses)))
    const isOwn = (name: string) => new RegExp(`^${escaped}${own}@v\\d+\\.\\d+\\.\\d+$`).test(name)
    // Helpers have to be pinned to a commit of 40 hex digits, which can't be moved as a tag can.
    const isPinned = (name: string) => new RegExp(`^actions/(?:${helpers})@[0-9a-f]{40}$`).test(name)
    demand(uses.some(isOwn), missing)
    // `uses` on the job itself would call another workflow in place of these steps.
    demand(!('uses' in job) && uses.every((name) => isOwn(name) || isPinned(name)), 'untrusted_action_uses')
    demand(!stepsOf(job).some((step) => 'run' in step), 'unexpected_run_step')
  }

  if (isRecord(review)) {
    demand(sorted(review.permissions) === '[["contents","read"],["pull-requests","read"]]', 'review_job_not_read_only')
    // `String` lets both the YAML value false and the quoted "false" count.
    const posts = ({ with: given }: Record<string, unknown>) => isRecord(given) && String(given.post) === 'false'
    demand(stepsOf(review).some(posts), 'review_job_direct_post')
    demandSteps(review, '', 'setup-node|upload-artifact', 'untrusted_action_uses')
    const secret = textsIn(review).filter((text) => /\bsecrets\b/.test(text))
    // `toJSON(secrets)` hands over all secrets at once, so it fails even with the condition beside
    // it.
    const isGuarded = (text: string) => text.includes(sameRepository) && !/toJSON\(\s*secrets\s*\)/i.test(text)
    // Holds for a job that names no secret at all.
    demand(secret.every(isGuarded), 'review_job_unconditional_secret')
  }
  if (isRecord(publish)) {
    // YAML allows a word or a list here: `review` and `[review]` both pass, a second name in the
    // list doesn't.
    demand([publish.needs].flat().join() === 'review', 'publish_job_missing_needs')
    // Looks for the providers' key names too, so a key that comes in without the word `secrets` is
    // noticed.
    const keys = new RegExp(`\\b(secrets|${REVIEW_PROVIDERS.map(({ secret }) => secret).join('|')})\\b`)
    demand(!textsIn(publish).some((text) => keys.test(text)), 'publish_job_has_secret')
    // Reading the contents is optional for this job; any further right fails.
    const rights = ['[["contents","read"],["pull-requests","write"]]', '[["pull-requests","write"]]']
    demand(rights.includes(sorted(publish.permissions)), 'publish_job_excess_permissions')
    const helpers = 'setup-node|download-artifact|upload-artifact'
    demandSteps(publish, '/scripts/github-action/publish', helpers, 'publish_job_not_trusted_action')
  }
  return [...found]
}
