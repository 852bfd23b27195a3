/** Beginning a conversation with a certain model, and giving one another. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, pause, systemClock } from '#core/clock.ts'
import type { NewThreadBody, ThreadChanges, ThreadPermissions } from '#core/engine/threads.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { type Answer, codeOf, isDone } from '#renderer/foundation/failure/failure.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { isRecord } from '#core/records/open.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import {
  beginningEffort,
  type ModelChoice,
  modelChoice,
  modelFields,
  type PendingModelSelection,
} from './modelChoice.ts'
import { supports } from './capabilities.ts'

const patch = (host: EngineHost, id: string, body: ThreadChanges) =>
  ask(host, 'PATCH /v1/threads/{id}', { params: { id }, body })

/** What the Engine says that holds now, or null when nothing was changed as far as anybody knows. */
export async function patchThreadSettings(
  host: EngineHost,
  thread: string,
  body: ThreadChanges,
): Promise<ThreadPermissions | null> {
  const told = await patch(host, thread, body)
  return told.kind === 'done' ? (told.body ?? {}) : null
}

export const setThreadModel = async (host: EngineHost, thread: string, model: string): Promise<Answer> =>
  (await patch(host, thread, { model })).answer

export const setThreadThoughtLevel = async (host: EngineHost, thread: string, level: string | null): Promise<Answer> =>
  (await patch(host, thread, { thought_level: level })).answer

/** Why it was refused, in the Engine's words; empty where it gives none. */
export const messageOf = ({ body }: NonNullable<Answer>) => {
  const error = isRecord(body) && isRecord(body.error) ? body.error : {}
  return typeof error.message === 'string' ? error.message : ''
}

/** The Engine was just reading which models there are: a moment later it can answer. */
const wasReading = (answer: Answer) =>
  answer !== null && !isDone(answer) && /^inventory changed while reading/i.test(messageOf(answer))

export async function setThreadModelRoute(
  host: EngineHost,
  thread: string,
  { model, kind, routeId, selection }: Omit<PendingModelSelection, 'effort'>,
  clock: Clock = systemClock,
): Promise<Answer> {
  const body = {
    ...modelFields({ model, kind, routeId, selection, effort: null }),
    // Left out, the entry of the model before would stay.
    model_provider_id: routeId,
    ...(selection && { route_selection: selection }),
  }
  const { answer } = await patch(host, thread, body)
  if (!selection || !wasReading(answer)) return answer
  await pause(clock, 50)
  return (await patch(host, thread, body)).answer
}

/** The way to the model that was chosen no longer leads there. */
export function isRouteSelectionStale(body: unknown): boolean {
  const answer = { status: 409, body }
  return codeOf(answer) === 'route_selection_stale' || /^(?:route binding|inventory) changed/i.test(messageOf(answer))
}

export interface CreatedThread {
  response: Answer
  /** Why the chosen model can't be had; null where the answer says it, or nothing is wrong. */
  refusal: TextKey | null
}

interface CreateOptions {
  choice?: ModelChoice
}

/** `pending` is the model to begin with, where the way to it matters. Who has created the conversation clears it. */
export async function createThread(
  host: Pick<HostApi, 'request'>,
  operationKey: OperationKey,
  body: NewThreadBody,
  pending: PendingModelSelection | null = null,
  { choice = modelChoice }: CreateOptions = {},
): Promise<CreatedThread> {
  const selection = pending?.selection
  let chosen = {}
  if (pending && selection) {
    if (!(await supports(host, 'exact_route_thread_create'))) {
      return { response: null, refusal: 'model.create_selection_requires_engine' }
    }
    if (choice.pending() !== pending) return { response: null, refusal: 'model.selection_changed' }
    const effort = beginningEffort(choice, pending)
    chosen = { ...modelFields(pending), ...(effort && { reasoning_effort: effort }), route_selection: selection }
  }
  const { answer: response } = await ask(host, 'POST /v1/threads', {
    body: { ...body, ...chosen, operation_key: operationKey },
    operationKey,
  })
  const isStale = selection && response?.status === 409 && codeOf(response) === 'route_selection_stale'
  return { response, refusal: isStale ? 'model.selection_changed' : null }
}
