/** Going on in a new conversation that is made of an old one. The old one stays as it is. */
import type { NewThread } from '#core/engine/copies.ts'
import type { MessageImage } from '#core/records/images.ts'
import { flagOrNone, read, record, wordsOrNone } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { ask, type EngineHost, type Told } from '#renderer/foundation/failure/ask.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'

export interface NewThreadRef {
  id: string
  /** What the person had written in the turn that was taken back, for the composer. */
  text: string | null
  images: readonly MessageImage[]
}

/** The conversation that an answer names, if it says yes. */
export function newThreadOf(told: Told<NewThread>): NewThreadRef | null {
  const made = told.kind === 'done' ? told.body : null
  const id = made?.thread?.id ?? made?.id
  if (!id) return null
  return { id, text: made?.original_user_text?.trim() || null, images: made?.original_user_images ?? [] }
}

export const forkThread = async (api: EngineHost, id: string): Promise<NewThreadRef | null> =>
  newThreadOf(await ask(api, 'POST /v1/threads/{id}/fork', { params: { id }, operationKey: newOperationKey() }))

/** A conversation with all up to that turn, and it. */
export async function forkAt(api: EngineHost, id: string, turn: string): Promise<NewThreadRef | null> {
  const operationKey = newOperationKey()
  const body = { turn_id: turn, operation_key: operationKey }
  return newThreadOf(await ask(api, 'POST /v1/threads/{id}/fork-at-turn', { params: { id }, body, operationKey }))
}

/** A conversation with all that came before that turn. */
export async function editFrom(api: EngineHost, id: string, turn: string): Promise<NewThreadRef | null> {
  const asked = { params: { id }, body: { turn_id: turn }, operationKey: newOperationKey() }
  return newThreadOf(await ask(api, 'POST /v1/threads/{id}/undo', asked))
}

/** What the new one takes over. */
const OldThread = record(() => {
  const text = wordsOrNone.transform((told) => told ?? undefined)
  const flag = flagOrNone.transform((told) => told ?? undefined)
  return {
    thread: z.object({
      model: text,
      model_provider: text,
      model_provider_id: text,
      reasoning_effort: text,
      workspace: text,
      mode: text,
      permission_posture: text,
      allow_shell: flag,
      trust_mode: flag,
      auto_approve: flag,
    }),
  }
})

/** An empty conversation that is set up like this one. */
export async function freshStart(api: EngineHost, id: string): Promise<NewThreadRef | null> {
  const { answer } = await ask(api, 'GET /v1/threads/{id}', { params: { id } })
  const old = answer?.status === 200 ? read(OldThread, answer.body)?.thread : null
  if (!old) return null
  const operationKey = newOperationKey()
  const body = { ...old, operation_key: operationKey }
  return newThreadOf(await ask(api, 'POST /v1/threads', { body, operationKey }))
}
