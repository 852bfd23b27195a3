/** What the actions on a whole conversation have in common. None of them throws, keeps anything or shows anything. */
import type { RequestEnvelope } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import type { EngineHost } from '#renderer/foundation/engine/requests.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'

/** Who holds the conversation. */
export type ThreadTarget = RequestEnvelope['target']

export const threadPath = (threadId: string): string => `/v1/threads/${encodePathSegment(threadId)}`

export const succeeded = (answer: Answer): boolean => answer !== null && isDone(answer)

export async function askHolder(api: EngineHost, request: RequestEnvelope): Promise<Answer> {
  try {
    return await api.request(request)
  } catch {
    return null
  }
}
