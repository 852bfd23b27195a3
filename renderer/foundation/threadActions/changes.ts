/** Changing a conversation where it is: its name, its place in the list, the work under way in it. */
import { systemClock } from '#core/clock.ts'
import type { ThreadChanges } from '#core/engine/threads.ts'
import { record, words, wordsOrNone } from '#core/records/open.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { z } from '#core/schema.ts'
import { ask, type EngineHost, lookAs, requestTo } from '#renderer/foundation/failure/ask.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { runWithConcurrencyLimit } from '#renderer/foundation/state/list/running.ts'
import { markThreadRead } from '#renderer/foundation/state/window/markRead.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'

/** Who holds the conversation. Either takes the same request. */
export type ThreadTarget = RequestEnvelope['target']

const askHolder = (api: EngineHost, target: ThreadTarget, request: RequestEnvelope): Promise<Answer> =>
  api.request({ ...request, target }).catch(() => null)

/** Each time other words, so that all other windows hear it. */
function tellWindows(isDone: boolean) {
  if (isDone) writePref('sessions.changed', newOperationKey())
}

async function patch(api: EngineHost, id: string, body: ThreadChanges, target: ThreadTarget): Promise<Answer> {
  const answer = await askHolder(api, target, requestTo('PATCH /v1/threads/{id}', { params: { id }, body }))
  tellWindows(answer !== null && isDone(answer))
  return answer
}

export async function patchThread(api: EngineHost, id: string, body: ThreadChanges, target: ThreadTarget = 'engine') {
  const answer = await patch(api, id, body, target)
  return answer !== null && isDone(answer)
}

/** Or takes it back out. Null when it is done, else why not: it stays listed while others work for it. */
export async function archiveThread(
  api: EngineHost,
  id: string,
  target: ThreadTarget = 'engine',
  archived = true,
): Promise<'working' | 'failed' | null> {
  const answer = await patch(api, id, { archived }, target)
  if (answer !== null && isDone(answer)) return null
  return answer?.status === 409 ? 'working' : 'failed'
}

/** Answers the status, since 409 means that it is still working; null without an answer. */
export async function deleteThread(
  api: EngineHost,
  id: string,
  target: ThreadTarget = 'engine',
): Promise<number | null> {
  const answer = await askHolder(api, target, requestTo('DELETE /v1/threads/{id}', { params: { id } }))
  tellWindows(answer !== null && isDone(answer))
  return answer?.status ?? null
}

/** Has what was said so far condensed, so that the model has room for more. */
export async function makeRoom(api: EngineHost, id: string, reason?: string): Promise<boolean> {
  const body = reason ? { reason } : {}
  return (await ask(api, 'POST /v1/threads/{id}/compact', { params: { id }, body })).kind === 'done'
}

const ActiveTurn = record(() => ({
  active_turn_id: wordsOrNone,
  thread: record(() => ({ active_turn_id: wordsOrNone })).optional(),
  turns: z.array(record(() => ({ id: words, status: wordsOrNone }))).optional(),
}))

const underWay = ['in_progress', 'running', 'queued']

/** False also when nothing was running. */
export async function stopThread(api: EngineHost, id: string): Promise<boolean> {
  const read = await lookAs(api, ActiveTurn, 'GET /v1/threads/{id}', { params: { id } })
  const turn =
    read?.active_turn_id ||
    read?.thread?.active_turn_id ||
    read?.turns?.findLast(({ status }) => underWay.includes(status ?? ''))?.id
  if (!turn) return false
  const asked = { params: { id, turn }, operationKey: newOperationKey() }
  return (await ask(api, 'POST /v1/threads/{id}/turns/{turn}/interrupt', asked)).kind === 'done'
}

const marksAtOnce = 4

/** Answers those that could not be marked. */
export const markThreadsRead = (api: EngineHost, threadIds: readonly string[]): Promise<string[]> =>
  runWithConcurrencyLimit([...new Set(threadIds)], marksAtOnce, (id) => markThreadRead(api, systemClock, id))
