/** What a repository has to be run in its worktrees: to try the work, and to put it away. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import { describeHead } from '#renderer/foundation/workspace/head.ts'
import {
  isRetryableJobFailure,
  type JobOptions,
  runJobOperation,
  startJobOperation,
} from '#renderer/foundation/workspace/jobs/operations.ts'
import { clearJobIntent, clearSettledJobIntent } from '#renderer/foundation/workspace/marks/jobIntents.ts'
import { workspaceEnvVars } from '#renderer/foundation/workspace/setup/environment.ts'
import { jobStatusWord } from '#renderer/sidebar/workspace/JobOperationsList.tsx'
import { jobsProblem } from './folderJobs.ts'
import { runMarked } from './markedJob.ts'
import { done, type IntegrateOutcome, integrateErrorText, inTheWay, problem, type Site, saidBy } from './site.ts'

const startMs = 120_000
const archiveMs = 300_000

/** One name for as long as the folder is there, whatever is committed in it. */
const envOf = ({ tree, repository, status }: Site) =>
  workspaceEnvVars(tree.path, repository, describeHead(status).name ?? fileBaseName(tree.path))

/** It runs on, and the panel shows it among the folder's jobs. */
export async function runScript(site: Site, script: string): Promise<IntegrateOutcome | null> {
  const { api, threadId } = site
  const busy = await jobsProblem(site, false)
  if (busy) return busy
  const told = await runMarked(
    site,
    'run',
    (options: JobOptions) =>
      startJobOperation(api, threadId, script, { ...options, env: envOf(site), timeoutMs: startMs }),
    async (storeId, intent, result) => {
      const neverBegan = !result.ok && !result.operation && !isRetryableJobFailure(result)
      if (neverBegan) await clearJobIntent(storeId, intent)
    },
  )
  if (told.kind === 'left') return null
  if (told.kind === 'taken') return inTheWay()
  const { result } = told
  if (!result.ok) {
    return problem(isRetryableJobFailure(result) ? translate('integrate.run_unconfirmed') : integrateErrorText(result))
  }
  const { operation } = result.value
  if (operation.status === 'running') return done('')
  const text = translate('integrate.run_ended', { status: jobStatusWord(operation) })
  return operation.job_status === 'Completed' && operation.exit_code === 0 ? done(text) : problem(text)
}

/** Null when it has done its work, and the folder can go; else why it can't. */
export async function runArchiveScript(site: Site, script: string): Promise<IntegrateOutcome | 'left' | null> {
  const { api, threadId } = site
  const told = await runMarked(
    site,
    'archive',
    (options) => runJobOperation(api, threadId, script, { ...options, env: envOf(site), timeoutMs: archiveMs }),
    clearSettledJobIntent,
  )
  if (told.kind === 'left') return 'left'
  if (told.kind === 'taken') return inTheWay()
  const { result } = told
  if (!result.ok) {
    if (!isRetryableJobFailure(result)) {
      return problem(translate('integrate.archive_script_failed'), saidBy(result.message))
    }
    return problem(translate('integrate.run_unconfirmed'), result.operation?.job_id ?? null)
  }
  const { status, exitCode, stdout, stderr } = result.value
  if (status === 'Completed' && exitCode === 0) return null
  return problem(translate('integrate.archive_script_failed'), saidBy(stdout, stderr))
}
