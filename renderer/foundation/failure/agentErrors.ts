import { isRecord } from '#core/records/open.ts'

const agentErrors = new Set([
  'unknown_agent',
  'not_installed',
  'adapter_missing',
  'below_min_version',
  'no_acp',
  'needs_sign_in',
  'executor_not_supported',
  'environment_not_supported',
  'control_not_offered',
  'control_unavailable',
  'choice_not_offered',
  'choice_rejected',
  'unsupported_control',
  'control_type_unsupported',
  'control_has_no_choices',
  'steer_not_supported',
  'reopen_not_supported',
])

/** An external agent's own words for why it refused. They are meant for the person; those of other errors aren't. */
export function agentErrorMessage(body: unknown): string | null {
  const error = isRecord(body) && isRecord(body.error) ? body.error : {}
  if (typeof error.code !== 'string' || !agentErrors.has(error.code) || typeof error.message !== 'string') return null
  return [...error.message.replace(/[\0-\x1f\x7f]/g, ' ').trim()].slice(0, 400).join('') || null
}
