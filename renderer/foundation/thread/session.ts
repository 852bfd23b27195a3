/** One conversation, alive in a page: what is known of it, the line that keeps that true, and what can be done to it. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { read } from '#core/records/open.ts'
import { JoinResult, readErrorBody } from '#renderer/foundation/wire/platform.ts'
import { type CommandOptions, createThreadCommands } from './commands/commands.ts'
import { createThreadStore } from './store.ts'
import { type ComputerReads, createConversationStream, createEngineThreadStream } from './stream/stream.ts'
import type { ThreadSession } from './types.ts'

export interface ThreadSessionOptions
  extends Pick<CommandOptions, 'mintKey' | 'accountId' | 'client' | 'notify' | 'computers'> {
  host: Pick<HostApi, 'request' | 'subscribe' | 'state' | 'onState'>
  clock?: Clock
  threadId: string
  /** Of a shared conversation: then the platform holds it. */
  conversationId?: string | null
  /** The signed-in person in a shared conversation. */
  me?: string | null
  backoff?(attempt: number): number
  isUnheard?: boolean
  /** The same for all sessions of a page. */
  reads?: ComputerReads
}

/** Nothing is asked of anybody before `start`. A session that was stopped can be started again, and reads all anew. */
export function createThreadSession(options: ThreadSessionOptions): ThreadSession {
  const { threadId, conversationId = null, me = null, isUnheard = false } = options
  const store = createThreadStore({ threadId, conversationId, me, isUnheard })
  const road = { ...options, clock: options.clock ?? systemClock, store }
  const stream = conversationId
    ? createConversationStream(conversationId, road)
    : createEngineThreadStream(threadId, road)
  const commands = createThreadCommands({ ...road, reload: stream.reload })
  return {
    store,
    stream,
    commands,
    start: stream.start,
    stop() {
      commands.cancelRestore()
      stream.stop()
    },
  }
}

export type JoinOutcome =
  | { kind: 'joined'; joined: JoinResult }
  | { kind: 'wrong_account' | 'expired' | 'revoked' | 'used' | 'not_found' | 'not_sent' }

const refusals = new Map<string | null, Exclude<JoinOutcome['kind'], 'joined'>>([
  ['invite_for_another_account', 'wrong_account'],
  ['invite_expired', 'expired'],
  ['invite_revoked', 'revoked'],
  ['invite_used', 'used'],
])

/** Accepts an invitation to a shared conversation for the signed-in person. */
export async function joinInvite(
  host: Pick<HostApi, 'request'>,
  token: string,
  accountId: string | null | undefined,
): Promise<JoinOutcome> {
  if (!accountId?.trim()) return { kind: 'not_sent' }
  const path = `/v1/invites/${encodePathSegment(token)}/join`
  const answer = await host.request({ target: 'platform', method: 'POST', path, accountId }).catch(() => null)
  if (!answer) return { kind: 'not_sent' }
  const joined = isDone(answer) ? read(JoinResult, answer.body) : null
  if (joined) return { kind: 'joined', joined }
  const refusal = refusals.get(readErrorBody(answer.body).code)
  return { kind: refusal ?? (answer.status === 404 ? 'not_found' : 'not_sent') }
}
