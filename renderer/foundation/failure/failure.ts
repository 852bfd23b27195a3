/**
 * What a page makes of an answer that isn't the one it wanted: the words for the person, and whether to offer "Try
 * again". Codes are only ever compared, never shown. Three things can have happened, and they read differently:
 *
 *   not sent   nothing has left this computer, or nobody took it. The words are still there.
 *   refused    a service said no, and mostly why.
 *   unknown    the answer is missing: it may have been done. Only the same operation key may be used again.
 */
import type { RequestResult } from '#core/records/requests.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { agentErrorMessage } from './agentErrors.ts'
import { readErrorBody } from '#renderer/foundation/wire/platform.ts'
import { humanErrorText, imagesRefusedText, notSentText } from './reasons.ts'

/** Null stands for no answer at all. */
export type Answer = RequestResult | null

export const isOkStatus = (status: number) => status >= 200 && status < 300
export const isDone = ({ status }: RequestResult) => isOkStatus(status)

export const codeOf = ({ body }: RequestResult) => readErrorBody(body).code

/** What the person's organization has decided for cloud work. */
const rules = {
  organization_request_limit: 'outcome.organization_limit',
  organization_internet_limited: 'environments.gate.organization',
} as const

function ruleOf(answer: RequestResult) {
  const code = codeOf(answer) ?? ''
  return Object.hasOwn(rules, code) ? rules[code as keyof typeof rules] : null
}

/** The service couldn't do it now. The same request can be taken a moment later. */
export const isTemporary = (answer: RequestResult) =>
  (answer.status >= 500 || answer.status === 408 || answer.status === 429) && ruleOf(answer) === null

/** Nothing can have happened: it never reached anybody, or was turned away unread. */
export const isUntouched = (answer: Answer) =>
  answer !== null && (answer.status === 429 || codeOf(answer) === 'not_connected')

/** Whether "Try again" makes sense: what was refused for good is refused again. */
export const canTryAgain = (answer: Answer) =>
  answer === null || isDone(answer) || isTemporary(answer) || answer.status === 423

/** A new version waits for the work to end, so no new work begins. */
export const isHeldByUpdate = (answer: RequestResult) => answer.status === 423 && codeOf(answer) === 'update_waiting'

/** It may wait for a server, which the host names. */
export const heldText = ({ body }: RequestResult): string => humanErrorText(body) ?? translate('update.holding')

/** The people of a shared conversation are others than the page thinks. */
export const isStaleMembership = (answer: RequestResult) =>
  (answer.status === 409 || answer.status === 428) &&
  ['membership_revision_stale', 'membership_revision_required'].includes(codeOf(answer) ?? '')

export interface Problem {
  kind: 'not_sent' | 'not_available' | 'not_allowed' | 'busy'
  message: string
  canTryAgain: boolean
}

/** Why new work wasn't taken: a message, or a conversation that would have begun with it. */
export function explainRefusal(
  answer: RequestResult,
  { local, images = false }: { local: boolean; images?: boolean },
): Problem {
  const { status, body } = answer
  const say = (kind: Problem['kind'], message: string) => ({ kind, message, canTryAgain: canTryAgain(answer) })

  if (images && [400, 413, 422].includes(status)) return say('not_available', imagesRefusedText(body))
  if (isHeldByUpdate(answer)) return say('not_sent', heldText(answer))
  const rule = ruleOf(answer)
  if (rule) return { kind: 'not_allowed', message: translate(rule), canTryAgain: false }
  const agent = local ? agentErrorMessage(body) : null
  if (agent) return say('not_available', agent)
  if (codeOf(answer) === 'thread_moving') return say('busy', translate('outcome.moving'))
  if (status === 409) return say('busy', translate('outcome.busy'))
  if (status === 401 || status === 403) return say('not_allowed', translate('outcome.not_allowed'))
  if (status === 404) return say('not_available', translate('outcome.session_missing'))
  if (status === 405) return say('not_available', translate('outcome.needs_update'))
  const why = local && [400, 413, 422].includes(status) ? notSentText(body) : null
  return why ? say('not_available', why) : say('not_sent', translate('outcome.not_sent'))
}
