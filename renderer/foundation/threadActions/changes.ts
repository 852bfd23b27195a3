/** Changing a conversation where it is: its name, its place in the list, the work under way in it. */
import { systemClock } from '#core/clock.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { z } from '#core/schema.ts'
import { askEngine, type EngineHost, getEngine, readAnswer } from '#renderer/foundation/engine/requests.ts'
import { runWithConcurrencyLimit } from '#renderer/foundation/state/list/running.ts'
import { markThreadRead } from '#renderer/foundation/state/window/markRead.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { record, words, wordsOrNone } from '#renderer/foundation/wire/fields.ts'
import { askHolder, succeeded, type ThreadTarget, threadPath } from './requests.ts'

export async function patchThread(
  api: EngineHost,
  threadId: string,
  body: RequestEnvelope['body'],
  target: ThreadTarget = 'engine',
): Promise<boolean> {
  return succeeded(await askHolder(api, { target, method: 'PATCH', path: threadPath(threadId), body }))
}

/** Answers the status, since 409 means that it is still working; null without an answer. */
export async function deleteThread(
  api: EngineHost,
  threadId: string,
  target: ThreadTarget = 'engine',
): Promise<number | null> {
  return (await askHolder(api, { target, method: 'DELETE', path: threadPath(threadId) }))?.status ?? null
}

/** Has what was said so far condensed, so that the model has room for more. */
export async function makeRoom(api: EngineHost, threadId: string): Promise<boolean> {
  return succeeded(await askEngine(api, { method: 'POST', path: `${threadPath(threadId)}/compact`, body: {} }))
}

const ActiveTurn = record(() => ({
  active_turn_id: wordsOrNone,
  thread: record(() => ({ active_turn_id: wordsOrNone })).optional(),
  turns: z.array(record(() => ({ id: words, status: wordsOrNone }))).optional(),
}))

const underWay = ['in_progress', 'running', 'queued']

/** False also when nothing was running. */
export async function stopThread(api: EngineHost, threadId: string): Promise<boolean> {
  const read = readAnswer(ActiveTurn, await getEngine(api, threadPath(threadId)))
  const turnId =
    read?.active_turn_id ||
    read?.thread?.active_turn_id ||
    read?.turns?.findLast(({ status }) => underWay.includes(status ?? ''))?.id
  if (!turnId) return false
  const path = `${threadPath(threadId)}/turns/${encodePathSegment(turnId)}/interrupt`
  return succeeded(await askEngine(api, { method: 'POST', path, body: {}, operationKey: newOperationKey() }))
}

const marksAtOnce = 4

/** Answers those that could not be marked. */
export const markThreadsRead = (api: EngineHost, threadIds: readonly string[]): Promise<string[]> =>
  runWithConcurrencyLimit([...new Set(threadIds)], marksAtOnce, (id) => markThreadRead(api, systemClock, id))
