/** Going on in a new conversation that is made of an old one. The old one stays as it is. */
import type { RequestEnvelope } from '#core/records/requests.ts'
import { z } from '#core/schema.ts'
import { askEngine, type EngineHost, getEngine, readAnswer } from '#renderer/foundation/engine/requests.ts'
import type { Answer } from '#renderer/foundation/failure/failure.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { record, someWords, words, wordsOrNone } from '#renderer/foundation/wire/fields.ts'
import { threadPath } from './requests.ts'

export interface NewThreadRef {
  id: string
  /** What the person had written in the turn that was taken back, for the composer. */
  text: string | null
}

const NewThread = record(() => ({
  id: someWords.optional(),
  thread: record(() => ({ id: someWords })).optional(),
  original_user_text: wordsOrNone,
}))

/** The conversation that an answer names, if it says yes. */
export function readNewThread(answer: Answer): NewThreadRef | null {
  const made = readAnswer(NewThread, answer)
  const id = made?.thread?.id ?? made?.id
  return id ? { id, text: made?.original_user_text?.trim() || null } : null
}

const make = async (api: EngineHost, path: string, body: RequestEnvelope['body'], operationKey = newOperationKey()) =>
  readNewThread(await askEngine(api, { method: 'POST', path, body, operationKey }))

export const forkThread = (api: EngineHost, threadId: string): Promise<NewThreadRef | null> =>
  make(api, `${threadPath(threadId)}/fork`, {})

/** A conversation with all that came before that turn. */
export const editFrom = (api: EngineHost, threadId: string, turnId: string): Promise<NewThreadRef | null> =>
  make(api, `${threadPath(threadId)}/undo`, { turn_id: turnId })

const flag = z.boolean().nullish()

const Settings = z.object({
  model: words.nullish(),
  model_provider: words.nullish(),
  model_provider_id: words.nullish(),
  reasoning_effort: words.nullish(),
  workspace: words.nullish(),
  mode: words.nullish(),
  permission_posture: words.nullish(),
  allow_shell: flag,
  trust_mode: flag,
  auto_approve: flag,
})

export const FRESH_START_FIELDS = Settings.keyof().options

const ThreadSettings = record(() => ({ thread: Settings }))

/** An empty conversation that is set up like this one. */
export async function freshStart(api: EngineHost, threadId: string): Promise<NewThreadRef | null> {
  const answer = await getEngine(api, threadPath(threadId))
  const old = answer?.status === 200 ? readAnswer(ThreadSettings, answer)?.thread : null
  if (!old) return null
  const settings: Record<string, string | boolean> = {}
  for (const name of FRESH_START_FIELDS) {
    const value = old[name]
    if (value !== null && value !== undefined) settings[name] = value
  }
  const key = newOperationKey()
  return make(api, '/v1/threads', { ...settings, operation_key: key }, key)
}
