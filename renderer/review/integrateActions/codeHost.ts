/** The code host's own command-line program, run by the Engine where the conversation works. */
import {
  createPullRequestArgs,
  ghEnvironment,
  mergeMethodsArgs,
  mergePullRequestArgs,
  type NewPullRequest,
  pullRequestViewArgs,
} from '#core/pullRequests/queries.ts'
import {
  type MergeMethod,
  mergeMethods,
  type PullRequestViewAnswer,
  readMergeMethodsAnswer,
  readPullRequestView,
} from '#core/pullRequests/single.ts'
import type { GhRun } from '#core/pullRequests/problems.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  isRetryableJobFailure,
  type JobOptions,
  type JobResult,
  type JobRunResult,
  runJobOperation,
} from '#renderer/foundation/workspace/jobs/operations.ts'
import { shellQuote } from '#renderer/foundation/workspace/jobs/shell.ts'
import { clearSettledJobIntent } from '#renderer/foundation/workspace/marks/jobIntents.ts'
import { runMarked } from './markedJob.ts'
import { type IntegrateOutcome, integrateErrorText, inTheWay, problem, type Site, saidBy } from './site.ts'

/**
 * Milliseconds: a change gets twice as long as a look.
 */
const lookMs = 30_000
const changeMs = 60_000

/**
 * Each argument is quoted by itself, so a title with spaces or quotes reaches the program as one
 * argument. `options` comes last: an `env` in it would replace `ghEnvironment` as a whole.
 */
export const gh = (host: EngineHost, threadId: string, args: readonly string[], options: JobOptions) =>
  runJobOperation(host, threadId, ['gh', ...args].map(shellQuote).join(' '), { env: ghEnvironment, ...options })

/** Null when nobody knows how it ended. */
export function runOf(told: JobResult<JobRunResult>): GhRun | null {
  // A command that was stopped midway has no answer to read, so it is treated like one that failed
  // to run.
  if (!told.ok || told.value.status === 'TimedOut' || told.value.status === 'Killed') return null
  const { exitCode, stdout: output, stderr: errors } = told.value
  // A missing exit code counts as 1, so it can't pass for success.
  return { exitCode: exitCode ?? 1, output, errors }
}

// Looking ----------------------------------------------------------------------------------------------------------------

type Place = Pick<JobOptions, 'workspace' | 'storeId'>

export async function viewPullRequest(
  host: EngineHost,
  threadId: string,
  branch: string,
  place: Place,
): Promise<PullRequestViewAnswer> {
  const told = await gh(host, threadId, pullRequestViewArgs(branch), { timeoutMs: lookMs, ...place })
  // A run that ended with an error code still goes to `readPullRequestView`, since it did end.
  // Only an unknown end makes the answer unavailable here.
  const run = runOf(told)
  return run ? readPullRequestView(branch, run) : { kind: 'unavailable', message: '' }
}

export async function readMergeMethods(host: EngineHost, threadId: string, place: Place): Promise<MergeMethod[]> {
  const run = runOf(await gh(host, threadId, mergeMethodsArgs, { timeoutMs: lookMs, ...place }))
  // When nobody knows what the repository allows, all methods are offered, in a fresh array so
  // that a caller can't change the shared list.
  return run ? readMergeMethodsAnswer(run) : [...mergeMethods]
}

// Changing ---------------------------------------------------------------------------------------------------------------

/** Answers what the program has written, or why it wasn't done; null when nobody waits for it any more. */
async function change(site: Site, args: readonly string[]): Promise<{ output: string } | IntegrateOutcome | null> {
  // `options` brings the purpose, operation key, store, folder and `onBinding` from `runMarked`.
  // They must reach the job, as they tie it to the mark on the folder.
  const told = await runMarked(
    site,
    'command',
    (options) => gh(site.api, site.threadId, args, { timeoutMs: changeMs, ...options }),
    clearSettledJobIntent,
  )
  // The page was gone before anything was sent, so there is nobody to tell.
  if (told.kind === 'left') return null
  if (told.kind === 'taken') return inTheWay()
  const { result } = told
  if (!result.ok) {
    // After a retryable failure the change may have been made all the same, so the text says that
    // it is unconfirmed instead of calling it failed.
    return problem(isRetryableJobFailure(result) ? translate('integrate.run_unconfirmed') : integrateErrorText(result))
  }
  const { status, exitCode, stdout, stderr } = result.value
  // Both are needed: the job has completed and the program itself reports 0. Callers tell this
  // answer from an outcome by its lack of `tone`.
  if (status === 'Completed' && exitCode === 0) return { output: stdout }
  // What the program wrote as errors is handed over ahead of its normal output.
  return problem(translate('integrate.gh_failed'), saidBy(stderr, stdout))
}

export const createPullRequest = (site: Site, wanted: NewPullRequest) => change(site, createPullRequestArgs(wanted))

/** Only what the person has seen: it fails when the pull request ends at another commit by now. */
export const mergePullRequest = (site: Site, number: number, method: MergeMethod) =>
  change(site, mergePullRequestArgs(number, method, site.status.head_oid))
