/** The folders of a repository in which the Engine lets conversations work, each on a branch of its own. */
import { supports } from '#renderer/foundation/engine/capabilities.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { engineCall } from './engineCall.ts'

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

export const removeWorktree = (host: EngineHost, path: string, threadId?: string | null) =>
  engineCall(host, 'POST /v1/worktrees/remove', { ...of(threadId), body: { path } })
