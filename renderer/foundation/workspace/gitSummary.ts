/** Git for who finishes a conversation's work in one go, and has read all of it in one list. */
import type { GitStatus } from '#core/engine/git.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { type EngineResult, engineCall } from './engineCall.ts'

const of = (threadId: string | null | undefined) => ({ query: { thread_id: threadId } })

/** `unless`: the mark of what the caller knows. As long as that holds, the answer is only that nothing has changed. */
export const readGitSummary = (
  host: EngineHost,
  threadId?: string | null,
  unless?: string | null,
): Promise<EngineResult<GitStatus>> => engineCall(host, 'GET /v1/git', { query: { thread_id: threadId, unless } })

type Done = EngineResult<{ current: GitStatus }>
const currentOf = (told: Done): EngineResult<GitStatus> => (told.ok ? { ok: true, value: told.value.current } : told)

export async function commitStaged(
  host: EngineHost,
  threadId: string | null | undefined,
  message: string,
  { head_oid, index_token }: GitStatus,
): Promise<EngineResult<GitStatus>> {
  const expect = { head: head_oid ?? null, ...(index_token && { index: index_token }) }
  return currentOf(await engineCall(host, 'POST /v1/git/commit', { ...of(threadId), body: { message, expect } }))
}

export async function stageAllAndCommit(
  host: EngineHost,
  threadId: string | null | undefined,
  message: string,
  { head_oid, revision }: GitStatus,
): Promise<EngineResult<GitStatus>> {
  const expect = { head: head_oid ?? null, ...(revision && { revision }) }
  const staged = await engineCall(host, 'POST /v1/git/stage', { ...of(threadId), body: { all: true, expect } })
  return staged.ok ? commitStaged(host, threadId, message, staged.value.current) : staged
}

export const pushWithUpstream = async (host: EngineHost, threadId?: string | null): Promise<EngineResult<GitStatus>> =>
  currentOf(await engineCall(host, 'POST /v1/git/push', { ...of(threadId), body: { set_upstream: true } }))
