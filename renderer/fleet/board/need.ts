/** What a worker waits for, as the Engine tells it: in words, or with what is needed to show it. */
import type { FleetWorker } from '#core/engine/fleet.ts'
import { read, record, wordsOrNull } from '#core/records/open.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'

const Alert = record(() => ({
  ...{ kind: wordsOrNull, id: wordsOrNull, state: wordsOrNull, reason: wordsOrNull, message: wordsOrNull },
}))

export interface WorkerNeed {
  text: string
  /** Of the question or approval, wherever it is shown. */
  questionId: string | null
  approvalId: string | null
}

export function needOf({ alert_state: alert }: Pick<FleetWorker, 'alert_state'>): WorkerNeed | null {
  if (typeof alert === 'string') {
    return alert.trim() ? { text: redactCredentials(alert.trim()), questionId: null, approvalId: null } : null
  }
  const told = read(Alert, alert)
  if (!told) return null
  const { kind, id = null, state, reason, message } = told
  const text = [state, reason, message].flatMap((one) => one?.trim() || []).join(': ')
  if (!text) return null
  return {
    text: redactCredentials(text),
    questionId: kind === 'question' ? id : null,
    approvalId: kind === 'approval' ? id : null,
  }
}
