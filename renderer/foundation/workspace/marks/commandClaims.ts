/**
 * The mark of a worktree that is being put away: its folder goes first, its conversation after it. Whichever page finds the
 * mark later can tell what is left to do, and does it.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { read, record, words } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { ask, lookAs } from '#renderer/foundation/failure/ask.ts'
import { readRecordsWithPrefix } from '#renderer/foundation/kept/records.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { readJobOperationStoreId } from '#renderer/foundation/workspace/engineCall.ts'
import { changeMark, type Held, holdMark } from './marks.ts'

const family = 'workspace-command:'
const markOf = (workspace: string) => family + workspace

/** `token` names the store of the Engine by which it was begun; no other can finish it. */
const Claim = record(() => ({ threadId: words, token: words }))

export interface WorkspaceCommandClaim {
  threadId: string
  token: string
  workspace: string
}

/** Rejects when nobody can say. */
async function readClaims(): Promise<WorkspaceCommandClaim[]> {
  const records = await readRecordsWithPrefix(family)
  return records.map(({ key, value }) => ({
    ...(read(Claim, value) ?? { threadId: '', token: '' }),
    workspace: key.slice(family.length),
  }))
}

/** Of the conversation that is being put away, or null. */
export const claimOfThread = async (threadId: string): Promise<WorkspaceCommandClaim | null> =>
  (await readClaims().catch(() => [])).find((claim) => claim.threadId === threadId) ?? null

export const hasWorkspaceCommand = async (threadId: string): Promise<boolean> =>
  (await claimOfThread(threadId)) !== null

export async function isWorkspaceCommandClaimed(threadId: string, workspace: string): Promise<boolean> {
  const claim = await claimOfThread(threadId)
  return claim !== null && samePath(claim.workspace, workspace)
}

/** By any conversation. Also true when nobody can say. */
export const isWorkspaceBeingPutAway = (workspace: string): Promise<boolean> =>
  readClaims().then(
    (claims) => claims.some((claim) => samePath(claim.workspace, workspace)),
    () => true,
  )

/** For whoever claims, and whoever finishes what another page has begun. */
export const withWorkspaceCommandLock = <Value>(workspace: string, run: () => Promise<Value>): Promise<Held<Value>> =>
  holdMark(markOf(workspace), run)

/** Under the lock. False when the folder or the conversation has a mark already, or it can't be kept. */
export async function claimWorkspaceCommand(threadId: string, workspace: string, token: string): Promise<boolean> {
  const claims = await readClaims().catch(() => null)
  if (!claims || claims.some((claim) => claim.threadId === threadId)) return false
  return changeMark(markOf(workspace), (there) => (there === undefined ? { threadId, token } : undefined))
}

const isSame = (there: unknown, threadId: string, token: string) => {
  const claim = read(Claim, there)
  return claim?.threadId === threadId && claim.token === token
}

export const releaseWorkspaceCommand = (threadId: string, workspace: string, token: string): Promise<boolean> =>
  changeMark(markOf(workspace), (there) => (isSame(there, threadId, token) ? null : undefined))

// Finishing it -----------------------------------------------------------------------------------------------------------

export interface Cleanup {
  threadId: string
  workspace: string
  token: string
  /** Whoever asks has just seen the folder go. */
  removed?: boolean
  /** The conversation is back from the archive, and stays. */
  restored?: boolean
  /** Whether anybody still wants it. */
  isCurrent?(): boolean
}

const Thread = record(() => ({ thread: record(() => ({ id: words, archived: z.boolean(), workspace: words })) }))

/** Archives the conversation once its folder is gone, and takes the mark away. On false all stays as it is. */
export async function completeWorktreeCleanup(
  host: HostApi,
  { threadId, workspace, token, removed, restored, isCurrent = () => true }: Cleanup,
): Promise<boolean> {
  const claim = await claimOfThread(threadId)
  if (!claim || claim.token !== token || !samePath(claim.workspace, workspace)) return false

  const mayGoOn = async () => {
    const [now, store] = await Promise.all([claimOfThread(threadId), readJobOperationStoreId(host)])
    return isCurrent() && store === token && now?.token === token && now.workspace === claim.workspace
  }
  if (!(await mayGoOn()) || !(removed || (await isFolderGone(host, workspace)))) return false

  const expectedWorkspace = (await host.state().catch(() => null))?.workspace
  if (expectedWorkspace === undefined) return false
  const asked = { params: { id: threadId }, expectedWorkspace }
  const readArchived = async () => {
    const thread = (await lookAs(host, Thread, 'GET /v1/threads/{id}', asked))?.thread
    return thread?.id === threadId && samePath(thread.workspace, workspace) ? thread.archived : null
  }
  const archived = await readArchived()
  if (archived === null || !(await mayGoOn())) return false
  if (restored && archived) return false
  if (!restored && !archived) {
    const told = await ask(host, 'PATCH /v1/threads/{id}', { ...asked, body: { archived: true } })
    if (told.kind !== 'done' && !(await readArchived())) return false
  }
  return (await mayGoOn()) && releaseWorkspaceCommand(threadId, claim.workspace, token)
}

/** Also from the list that git keeps. */
async function isFolderGone({ worktrees }: HostApi, workspace: string): Promise<boolean> {
  const preview = await worktrees?.preview(workspace).catch(() => null)
  return preview?.kind === 'missing' && preview.registered === false && samePath(preview.path, workspace)
}
