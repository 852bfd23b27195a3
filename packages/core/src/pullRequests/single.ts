/** Reads what the code host's program says of one pull request, and of the repository it belongs to. */
import { flagOrNull, parseJson, read, record, words, wordsOrNull } from '#core/records/open.ts'
import type { PullRequestChecks } from '#core/records/pullRequests.ts'
import { z } from '#core/schema.ts'
import { checkVerdict, summarizeVerdicts } from './checks.ts'
import { secureUrl } from './lists.ts'
import { type GhRun, messageOf } from './problems.ts'

const text = words.default('').catch('')

const Checks = record(() => ({
  mergeable: wordsOrNull,
  mergeStateStatus: wordsOrNull,
  headSha: wordsOrNull,
  checks: z
    .array(record(() => ({ name: text, workflow: text, status: text, conclusion: text, url: text })))
    .nullish()
    .catch(null),
}))

/** The answer to `pullRequestChecksArgs`; null when the text is none. */
export function parsePullRequestChecks(output: string): PullRequestChecks | null {
  const answer = read(Checks, parseJson(output))
  if (!answer) return null
  const checks =
    answer.checks?.map(({ name, workflow, status, conclusion, url }) => ({
      name,
      workflow,
      verdict: checkVerdict(status, conclusion),
      url: secureUrl(url),
    })) ?? null
  return {
    mergeable: answer.mergeable ?? null,
    mergeState: answer.mergeStateStatus ?? null,
    headSha: answer.headSha ?? null,
    checks,
    summary: summarizeVerdicts(checks?.map(({ verdict }) => verdict) ?? null),
  }
}

export const GhPullRequestView = record(() => ({
  number: z.number(),
  url: words,
  title: words,
  state: words,
  isDraft: flagOrNull,
  mergeable: wordsOrNull,
  mergeStateStatus: wordsOrNull,
  reviewDecision: wordsOrNull,
  headRefName: wordsOrNull,
  baseRefName: wordsOrNull,
  statusCheckRollup: z
    .array(
      record(() => ({
        name: wordsOrNull,
        context: wordsOrNull,
        status: wordsOrNull,
        conclusion: wordsOrNull,
        state: wordsOrNull,
      })),
    )
    .nullish(),
}))

export type GhPullRequestView = z.infer<typeof GhPullRequestView> & {
  checks: { passed: number; failed: number; pending: number }
}

export type PullRequestViewAnswer =
  { kind: 'found'; pr: GhPullRequestView } | { kind: 'none' } | { kind: 'unavailable'; message: string }

/** The answer to `pullRequestViewArgs(branch)`. */
export function readPullRequestView(branch: string, { exitCode, output, errors }: GhRun): PullRequestViewAnswer {
  if (exitCode !== 0) {
    const said = `${errors}\n${output}`
    if (/no (open )?pull requests? found/i.test(said)) return { kind: 'none' }
    return { kind: 'unavailable', message: messageOf(said) }
  }
  const body = parseJson(output)
  if (body === undefined) return { kind: 'unavailable', message: messageOf(output) }
  const pr = read(GhPullRequestView, body)
  if (!pr) return { kind: 'unavailable', message: '' }
  // It takes a branch that is named like a number for the number of somebody's pull request.
  if (pr.headRefName && pr.headRefName !== branch) return { kind: 'none' }
  return { kind: 'found', pr: { ...pr, checks: countChecks(pr.statusCheckRollup ?? []) } }
}

function countChecks(rollup: NonNullable<z.infer<typeof GhPullRequestView>['statusCheckRollup']>) {
  const counts = { passed: 0, failed: 0, pending: 0 }
  for (const { status, conclusion, state } of rollup) {
    const end = conclusion || state || ''
    const verdict = checkVerdict(status, end)
    // What isn't over yet is waited for, whatever it is called; any other end is none to merge on.
    if (verdict === 'passed' || verdict === 'pending') counts[verdict]++
    else if (isOpen(status, end)) counts.pending++
    else counts.failed++
  }
  return counts
}

const isOpen = (status: string | null | undefined, end: string) =>
  (status && status.toUpperCase() !== 'COMPLETED') || /^(|PENDING|EXPECTED)$/i.test(end)

export const mergeMethods = ['squash', 'merge', 'rebase'] as const
export type MergeMethod = (typeof mergeMethods)[number]

const Allowed = record(() => ({
  squashMergeAllowed: flagOrNull,
  mergeCommitAllowed: flagOrNull,
  rebaseMergeAllowed: flagOrNull,
}))

/** The answer to `mergeMethodsArgs`. All of them, as long as nobody says otherwise. */
export function readMergeMethodsAnswer({ exitCode, output }: GhRun): MergeMethod[] {
  const allowed = exitCode === 0 ? read(Allowed, parseJson(output)) : null
  const flags = {
    squash: allowed?.squashMergeAllowed,
    merge: allowed?.mergeCommitAllowed,
    rebase: allowed?.rebaseMergeAllowed,
  }
  return mergeMethods.filter((method) => flags[method] !== false)
}
