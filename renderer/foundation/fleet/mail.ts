/** What agents write from one conversation to another. */
import type { AgentMailEnvelope, NewMail } from '#core/engine/agentMail.ts'
import { read, record, wordsOrNull } from '#core/records/open.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { askFleet, explainFailure, type FleetResult, refuse, then } from './client.ts'
import {
  isMailMessageId,
  isMailThreadId,
  longestMail,
  longestMailLabel,
  newMailMessageId,
  sanitizeMailText,
} from './mailText.ts'

type Folder = string | null

/**
 * What names a conversation as a writer; either part may be missing.
 */
const Address = record(() => ({ task_id: wordsOrNull, session_id: wordsOrNull }))
const Thread = record(() => ({ thread: Address }))

/** The name under which a conversation can write at all. */
export async function agentMailSenderIdentity(
  api: EngineHost,
  workspace: Folder,
  threadId: string,
): Promise<FleetResult<string>> {
  const asked = { params: { id: threadId }, expectedWorkspace: workspace }
  const told = await ask(api, 'GET /v1/threads/{id}', asked)
  if (told.kind !== 'done') return explainFailure(told.answer, 'fleet.error.mail_sender')
  // The address may stand under `thread` or be the answer itself, so both forms are tried.
  const address = read(Thread, told.answer.body)?.thread ?? read(Address, told.answer.body)
  // `||` and not `??`, so that a blank task id counts as none: ' ' with the session id 's1' gives
  // 's1'. With neither, the empty text fails the check below and the caller hears that there is no
  // sender.
  const identity = address?.task_id?.trim() || address?.session_id?.trim() || ''
  return isMailThreadId(identity) ? { ok: true, data: identity } : refuse(400, translate('fleet.error.mail_no_sender'))
}

/**
 * Both thread ids are trimmed before use, and the sender's identity isn't given here but looked up
 * from the source thread.
 */
export interface AgentMailSend {
  sourceThreadId: string
  destinationThreadId: string
  summary: string
  deliveryMode: AgentMailEnvelope['delivery_mode']
  senderDisplayLabel?: string
  /** The same again sends nothing twice. */
  messageId?: string
}

/**
 * Checks what it can without the Engine first, then looks up the sender's identity, then posts.
 * Bad ids or an empty text are therefore refused without any request.
 */
export async function sendAgentMail(
  api: EngineHost,
  workspace: Folder,
  { summary, deliveryMode, senderDisplayLabel = '', messageId = '', ...threads }: AgentMailSend,
): Promise<FleetResult<{ envelope: AgentMailEnvelope; idempotentReplay: boolean }>> {
  // Trimmed before they are compared, so 'a ' and 'a' count as the same conversation.
  const [source, destination] = [threads.sourceThreadId.trim(), threads.destinationThreadId.trim()]
  if (!isMailThreadId(source)) return refuse(400, translate('fleet.error.mail_source'))
  if (!isMailThreadId(destination)) return refuse(400, translate('fleet.error.mail_destination'))
  if (source === destination) return refuse(400, translate('fleet.error.mail_same'))
  // Text that is too long is cut to 2048 bytes here, whereas `postMissionMail` refuses it. Line
  // breaks and tabs stay; a text with nothing left after cleaning is refused.
  const text = sanitizeMailText(summary, longestMail, { lines: true })
  if (!text) return refuse(400, translate('fleet.error.mail_empty'))
  const identity = await agentMailSenderIdentity(api, workspace, source)
  if (!identity.ok) return identity
  // A label has to fit one line, so breaks in it become spaces. An empty one is replaced by a
  // general name.
  const label = sanitizeMailText(senderDisplayLabel, longestMailLabel) || translate('fleet.mail.board')
  // An id that isn't well formed is replaced by a new one, so only a well-formed `messageId` makes
  // a repeated call count as the same letter. `trigger_turn` follows from the delivery mode and
  // must agree with it.
  const body: NewMail = {
    message_id: isMailMessageId(messageId) ? messageId : newMailMessageId(),
    ...{ source_thread_id: source, destination_thread_id: destination },
    ...{ sender: { identity: identity.data, display_label: label }, summary: text },
    ...{ delivery_mode: deliveryMode, trigger_turn: deliveryMode === 'wake_at_safe_boundary', hop_count: 0 },
  }
  const sent = await askFleet(api, 'fleet.error.mail_send', 'POST /v1/agent-mail', {
    body,
    expectedWorkspace: workspace,
  })
  return then(sent, ({ envelope, idempotent_replay }) => ({ envelope, idempotentReplay: idempotent_replay }))
}

/** `threadId` is the conversation that gets it. */
const about = (workspace: Folder, threadId: string, messageId: string) => ({
  params: { id: threadId, message: messageId },
  expectedWorkspace: workspace,
})

export const deliverAgentMail = async (
  api: EngineHost,
  workspace: Folder,
  threadId: string,
  messageId: string,
): Promise<FleetResult<AgentMailEnvelope>> => {
  // This answer wraps the envelope, so it is unpacked below; reading and cancelling answer with
  // the envelope itself.
  const line = 'POST /v1/threads/{id}/agent-mail/{message}/deliver'
  const told = await askFleet(api, 'fleet.error.mail_deliver', line, about(workspace, threadId, messageId))
  return then(told, ({ envelope }) => envelope)
}

export const markAgentMailRead = (
  api: EngineHost,
  workspace: Folder,
  threadId: string,
  messageId: string,
): Promise<FleetResult<AgentMailEnvelope>> => {
  const line = 'POST /v1/threads/{id}/agent-mail/{message}/read'
  return askFleet(api, 'fleet.error.mail_read', line, about(workspace, threadId, messageId))
}

export const cancelAgentMail = (
  api: EngineHost,
  workspace: Folder,
  threadId: string,
  messageId: string,
): Promise<FleetResult<AgentMailEnvelope>> => {
  const line = 'POST /v1/threads/{id}/agent-mail/{message}/cancel'
  return askFleet(api, 'fleet.error.mail_cancel', line, about(workspace, threadId, messageId))
}

/** 'delivering', 'delivered', 'read', 'failed', 'canceled'; any other word counts as 'queued'. */
export type MailStatus = (typeof mailStatuses)[number]
/**
 * `MailStatus` is derived from this list, so a status added here is known to the type and to
 * `normalizeMailStatus` at once.
 */
const mailStatuses = ['queued', 'delivering', 'delivered', 'read', 'failed', 'canceled'] as const

/**
 * Accepts either spelling and any case: ' Cancelled ' becomes 'canceled'. An unknown word never
 * throws.
 */
export function normalizeMailStatus(text: string): MailStatus {
  const word = text.trim().toLowerCase().replace('cancelled', 'canceled')
  return mailStatuses.find((status) => status === word) ?? 'queued'
}
