/**
 * Git as a person uses it: they change what they see. Each change names the state that was shown, and where that isn't
 * the state any more, the Engine leaves everything as it is.
 */
import type { GitCommit, GitExpectation, GitFileStatus, GitStatus } from '#core/engine/git.ts'
import type { EngineLines } from '#core/engine/table.ts'
import { worktreeFolderName } from '#core/git/worktrees.ts'
import { supports } from '#renderer/foundation/engine/capabilities.ts'
import type { Asked, EngineHost } from '#renderer/foundation/failure/ask.ts'
import { type EngineResult, engineCall, failed, notSent } from './engineCall.ts'

/** Whose checkout is meant. */
export interface GitScope {
  threadId: string | null
  /** The folder that the window showed then. */
  workspace: string
  /** The Engine can keep to the checkout of a conversation. */
  scoped: boolean
}

export const resolveGitScope = async (
  host: EngineHost,
  threadId: string | null,
  workspace: string,
): Promise<GitScope> => ({ threadId, workspace, scoped: await supports(host, 'thread_scoped_git_writes') })

const isOutOfReach = ({ threadId, scoped }: GitScope) => threadId !== null && !scoped
const outOfReach = () => notSent('git_scope_unavailable')

const placeOf = ({ threadId, workspace }: GitScope) => ({
  query: { thread_id: threadId },
  expectedWorkspace: workspace,
})

export const readGitStatus = async (host: EngineHost, scope: GitScope): Promise<EngineResult<GitStatus>> =>
  isOutOfReach(scope) ? outOfReach() : engineCall(host, 'GET /v1/git', placeOf(scope))

export async function readGitGraph(
  host: EngineHost,
  scope: GitScope,
  limit = 30,
): Promise<EngineResult<{ commits: GitCommit[]; truncated: boolean }>> {
  if (isOutOfReach(scope)) return outOfReach()
  const { query, expectedWorkspace } = placeOf(scope)
  const most = Math.max(1, Math.min(500, Math.floor(limit)))
  return engineCall(host, 'GET /v1/git/graph', { query: { limit: most, ...query }, expectedWorkspace })
}

// What the person saw ----------------------------------------------------------------------------------------------------

/** The state to expect, or the files of which nobody can say how they were. */
type Guard = { expect: GitExpectation | undefined } | { unguarded: string[] }

const headOf = ({ head_oid }: GitStatus) => ({ head: head_oid ?? null })
const nothingKnown: Guard = { unguarded: [] }

function pathsGuard(status: GitStatus, paths: readonly string[]): Guard {
  if (status.status_unavailable) return nothingKnown
  const files: Record<string, string> = {}
  for (const path of paths) {
    const rev = status.files.find((file) => file.path === path)?.rev
    if (!rev?.startsWith('c-')) return { unguarded: [path] }
    files[path] = rev
  }
  return { expect: { ...headOf(status), files } }
}

const treeGuard = (status: GitStatus): Guard =>
  status.status_unavailable || !status.revision
    ? nothingKnown
    : { expect: { ...headOf(status), revision: status.revision } }

const indexGuard = (status: GitStatus): Guard =>
  status.status_unavailable || !status.index_token
    ? nothingKnown
    : { expect: { ...headOf(status), index: status.index_token } }

// Changes ----------------------------------------------------------------------------------------------------------------

type Change = 'stage' | 'unstage' | 'discard' | 'commit' | 'branch' | 'push'
type Line<Name extends Change> = `POST /v1/git/${Name}`
type Wanted<Name extends Change> = Omit<Asked<Line<Name>> extends { body: infer Body } ? Body : never, 'expect'>

/** Answers how everything is afterwards. */
async function change<Name extends Change>(
  host: EngineHost,
  scope: GitScope,
  name: Name,
  wanted: Wanted<Name>,
  guard: Guard,
): Promise<EngineResult<GitStatus>> {
  if (isOutOfReach(scope)) return outOfReach()
  if ('unguarded' in guard) return notSent('unguarded', guard.unguarded)
  const body = { ...wanted, ...(guard.expect && { expect: guard.expect }) }
  const line: keyof EngineLines = `POST /v1/git/${name}`
  const told = await engineCall(host, line as 'POST /v1/git/stage', { ...placeOf(scope), body })
  return told.ok ? { ok: true, value: told.value.current } : told
}

export const stageGitPaths = (host: EngineHost, scope: GitScope, status: GitStatus, paths: string[]) =>
  change(host, scope, 'stage', { paths }, pathsGuard(status, paths))

export const stageAllGit = (host: EngineHost, scope: GitScope, status: GitStatus) =>
  change(host, scope, 'stage', { all: true }, treeGuard(status))

export const unstageGitPaths = (host: EngineHost, scope: GitScope, status: GitStatus, paths: string[]) =>
  change(host, scope, 'unstage', { paths }, pathsGuard(status, paths))

export const unstageAllGit = (host: EngineHost, scope: GitScope, status: GitStatus) =>
  change(host, scope, 'unstage', { all: true }, treeGuard(status))

/** `confirmed` are the files of which the person has read that their changes will be gone. */
export async function discardGitPaths(
  host: EngineHost,
  scope: GitScope,
  status: GitStatus,
  paths: string[],
  confirmed: { paths: readonly string[] } | null,
): Promise<EngineResult<GitStatus>> {
  const isConfirmed =
    confirmed?.paths.length === paths.length && paths.every((path, at) => path === confirmed.paths[at])
  if (!isConfirmed) return notSent('unguarded', paths)
  return change(host, scope, 'discard', { paths }, pathsGuard(status, paths))
}

export const commitGit = (host: EngineHost, scope: GitScope, status: GitStatus, message: string) =>
  change(host, scope, 'commit', { message }, indexGuard(status))

export const switchGitBranch = (host: EngineHost, scope: GitScope, status: GitStatus, name: string, create: boolean) =>
  change(host, scope, 'branch', { name, create }, { expect: status.branch_preconditions ? headOf(status) : undefined })

export async function pushGit(
  host: EngineHost,
  scope: GitScope,
  status: GitStatus,
  remote?: string | null,
  setUpstream = false,
): Promise<EngineResult<GitStatus>> {
  const { branch, head_oid: head } = status
  const to = remote ? { remote } : {}
  if (status.named_push) {
    if (!branch || status.detached || !head) return notSent('unguarded')
    const wanted = { branch, ...to, ...(setUpstream && { set_upstream: true }) }
    return change(host, scope, 'push', wanted, { expect: { head } })
  }
  // Such an Engine pushes whatever is checked out by then, so that is looked at once more.
  if (!setUpstream) return notSent('git_named_push_unavailable')
  const now = await readGitStatus(host, scope)
  if (!now.ok) return now
  const isSame = branch && now.value.branch === branch && (now.value.head_oid ?? null) === (head ?? null)
  if (!isSame) return failed(409, 'git_state_changed')
  return change(host, scope, 'push', { ...to, set_upstream: true }, { expect: undefined })
}

// Rows and names ---------------------------------------------------------------------------------------------------------

export const isTrackedWorktreeChange = ({ status, worktree }: GitFileStatus): boolean =>
  status !== 'untracked' && worktree !== ' ' && worktree !== '?'

/** Git has another state of it to go back to. */
export const isDiscardableChange = (file: GitFileStatus): boolean =>
  isTrackedWorktreeChange(file) && file.status !== 'conflicted'

/** Empty when nothing of the text can stand in a branch's name. */
export const sanitizeBranchName = worktreeFolderName
