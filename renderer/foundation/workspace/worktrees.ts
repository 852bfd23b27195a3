/** The folders of a repository in which the Engine lets conversations work, each on a branch of its own. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { supports } from '#renderer/foundation/engine/capabilities.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { pathWithin } from '#renderer/foundation/page/paths.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { engineCall, type EngineFailure, notSent } from './engineCall.ts'

/** Conversations can have a folder of their own, and git keeps to it. */
export const supportsWorktrees = async (host: EngineHost): Promise<boolean> =>
  (await supports(host, 'worktrees')) && (await supports(host, 'thread_scoped_git_writes'))

const of = (threadId: string | null | undefined) => ({ query: { thread_id: threadId } })

export const listWorktrees = (host: EngineHost, threadId?: string | null) =>
  engineCall(host, 'GET /v1/worktrees', of(threadId))

/** Without a base the branch begins where the repository stands. */
export const createWorktree = (host: EngineHost, branch: string, threadId?: string | null, base = '') =>
  engineCall(host, 'POST /v1/worktrees', {
    ...of(threadId),
    body: { branch, ...(base.trim() && { base: base.trim() }) },
  })

export type WorktreeHost = EngineHost & Pick<HostApi, 'terminal'>

/** What the person runs in a terminal there, of their own or the agent's, is no job. Null when that is nothing. */
export async function terminalInTheWay(host: WorktreeHost, path: string): Promise<EngineFailure | null> {
  const [isBusy, running] = await Promise.all([host.terminal?.isBusy(path), look(host, 'GET /v1/terminals/running')])
  const isTaken = isBusy || running?.terminals.some(({ folders }) => folders.some((folder) => pathWithin(path, folder)))
  return isTaken ? { ...notSent('worktree_busy'), message: translate('work.jobs_busy') } : null
}

/** Files that would go with such a folder, and git has no copy of. Where nobody can say, the Engine refuses to remove it. */
export async function readIgnored(host: EngineHost, path: string, threadId?: string | null): Promise<string[]> {
  const told = await look(host, 'GET /v1/worktrees/ignored', { query: { path, thread_id: threadId } })
  return told?.files ?? []
}

/** `ignored` are those of them that the person lets go. */
export const removeWorktree = async (
  host: WorktreeHost,
  path: string,
  threadId?: string | null,
  ignored: readonly string[] = [],
) =>
  (await terminalInTheWay(host, path)) ??
  engineCall(host, 'POST /v1/worktrees/remove', { ...of(threadId), body: { path, ignored: [...ignored] } })
