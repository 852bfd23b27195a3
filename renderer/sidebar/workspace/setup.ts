/** What the commands of a repository need before they may run in its new worktrees, and running them. */
import { ask } from '#renderer/foundation/failure/ask.ts'
import { ownerOf } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isWorkspaceTrusted, readJobOperationStoreId } from '#renderer/foundation/workspace/engineCall.ts'
import { isInTheWay } from '#renderer/foundation/workspace/jobs/active.ts'
import { listJobOperations } from '#renderer/foundation/workspace/jobs/operations.ts'
import { runSetupCommands } from '#renderer/foundation/workspace/jobs/setup.ts'
import { isWorkspaceBeingPutAway } from '#renderer/foundation/workspace/marks/commandClaims.ts'
import { readJobIntent, reconcileJobIntent } from '#renderer/foundation/workspace/marks/jobIntents.ts'
import { readWorktreeSetupCommands } from '#renderer/foundation/workspace/setup/commands.ts'
import { workspaceEnvVars } from '#renderer/foundation/workspace/setup/environment.ts'
import type { ScriptPlatform } from '#renderer/foundation/workspace/setup/manifest.ts'
import type { WorkspaceNeeds } from './needs.ts'
import { refused, type SetupOffer, type Workspace, type WorkspaceStep } from './steps.ts'

/**
 * Whatever doesn't name Windows in its user agent counts as unix, macOS included.
 */
export const scriptPlatform = (): ScriptPlatform => (navigator.userAgent.includes('Windows') ? 'windows' : 'unix')

/**
 * Asks one after another and stops at the first that isn't trusted.
 */
async function areTrusted(api: WorkspaceNeeds['api'], workspaces: readonly Workspace[]): Promise<boolean> {
  for (const { threadId } of workspaces) if (!(await isWorkspaceTrusted(api, threadId))) return false
  return true
}

/** All hold the same files. Null when the repository has nothing to run. */
export async function offerSetup(
  { api }: WorkspaceNeeds,
  workspaces: readonly [Workspace, ...Workspace[]],
): Promise<WorkspaceStep | null> {
  // The first conversation stands for all when the commands are read, but trust is checked for
  // each: if one of two worktrees isn't trusted, the whole offer becomes `setup_untrusted`.
  const setup = await readWorktreeSetupCommands(api, workspaces[0].threadId, scriptPlatform())
  if (!setup) return null
  if ('error' in setup) return { kind: 'setup_parse_error', ...setup }
  const kind = (await areTrusted(api, workspaces)) ? 'setup_confirm' : 'setup_untrusted'
  return { kind, offer: { ...setup, workspaces } }
}

/**
 * True only when the host answers `done`. `attachAndOpen` doesn't look at the answer,
 * `trustWorkspaces` stops on false.
 */
export async function setTrust({ api, state }: WorkspaceNeeds, path: string, trusted: boolean): Promise<boolean> {
  // The window is still in its own folder, and that is what the host compares.
  const asked = { body: { trusted, workspace: path }, expectedWorkspace: state().workspace }
  return (await ask(api, 'POST /v1/workspace/trust', asked)).kind === 'done'
}

/** What the Engine says afterwards counts. */
export async function trustWorkspaces(needs: WorkspaceNeeds, offer: SetupOffer): Promise<WorkspaceStep> {
  const { api } = needs
  // Ends at the first folder that can't be trusted. Those before it keep the trust they were
  // given.
  for (const { path } of offer.workspaces) {
    if (!(await setTrust(needs, path, true))) return refused(translate('trust.failed'))
  }
  const isTrusted = await areTrusted(api, offer.workspaces)
  return isTrusted ? { kind: 'setup_confirm', offer } : refused(translate('trust.failed'))
}

/** Null when all have run. */
export async function runSetup(needs: WorkspaceNeeds, offer: SetupOffer): Promise<WorkspaceStep | null> {
  const { api, state, isAlive } = needs
  // Noted before anything is awaited, so that a change of owner during the readings below is
  // noticed and nothing is started.
  const owner = ownerOf(state())
  const isSameScope = () => ownerOf(state()) === owner
  const storeId = await readJobOperationStoreId(api)
  const listed = storeId ? await listJobOperations(api, { storeId }) : null
  // Without the store or its list of operations nobody can tell whether earlier work still goes
  // on, so the run is refused.
  if (!storeId || !listed?.ok || !isSameScope()) return refused(translate('work.jobs_unavailable'))

  const recoveryMessage = translate('integrate.recovery_required')
  // All worktrees are looked at before the first command runs. If the second of two is taken, the
  // first is left untouched as well.
  for (const workspace of offer.workspaces) {
    const { threadId, path } = workspace
    const intent = await readJobIntent(storeId, path)
    // Taken means that a listed operation is in the way, that the worktree is being put away, or
    // that an intent was kept which can't be read or reconciled with the list. No intent at all is
    // fine.
    const isTaken =
      listed.value.some((operation) => isInTheWay(operation, { threadId, workspace: path })) ||
      (await isWorkspaceBeingPutAway(path)) ||
      (intent && (intent === 'unavailable' || !(await reconcileJobIntent(api, storeId, intent, listed.value))))
    if (isTaken) return refused(recoveryMessage)
  }

  // One worktree after another: the first that doesn't end well ends the run, and those after it
  // get no commands.
  for (const { threadId, path, repository, branch } of offer.workspaces) {
    // Asked again just before the commands start, because trust may have changed since the offer
    // was made.
    if (!(await isWorkspaceTrusted(api, threadId))) return { kind: 'setup_untrusted', offer }
    const result = await runSetupCommands({
      ...{ host: api, storeId, threadId, workspace: path, commands: offer.commands },
      ...{ env: workspaceEnvVars(path, repository, branch), isAlive, isSameScope, recoveryMessage },
    })
    if (result.kind === 'unconfirmed') return { kind: 'setup_unconfirmed', jobId: result.jobId }
    if (result.kind === 'refused') return refused(result.message)
    if (result.kind === 'failed') return { kind: 'setup_failed', log: result.log }
    // Null here too, so the dialog closes as it does after a complete run.
    if (result.kind === 'cancelled') return null
  }
  return null
}
