import type { RequestEnvelope } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { ComputerRequest, type RemoteOperation } from '#renderer/foundation/wire/remote.ts'

/**
 * What a page asks of the computer behind a shared conversation, with the people as the page knows them. Without an
 * operation it only wakes the computer. Throws when the operation breaks its own rules.
 */
export function computerOperationRequest(
  { conversationId, membershipRevision }: Pick<ThreadState, 'conversationId' | 'membershipRevision'>,
  operation?: RemoteOperation,
  more: Pick<RequestEnvelope, 'operationKey' | 'accountId'> = {},
): RequestEnvelope {
  const body = ComputerRequest.parse({
    ...(operation && { operation }),
    ...(membershipRevision !== null && { membershipRevision }),
  })
  const path = `/v1/threads/${encodePathSegment(conversationId ?? '')}/computer`
  return { target: 'platform', method: 'POST', path, body, ...more }
}
