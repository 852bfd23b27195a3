/** What the Engine's answer about plugins, connectors and skills means for the person. */
import { isRecord } from '#core/records/open.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

const mostCharacters = 280

/** The error as any version of the Engine says it: its code, its host, and the first line of its message. */
function errorOf(answer: Answer) {
  const body = isRecord(answer?.body) ? answer.body : {}
  const error = isRecord(body.error) ? body.error : {}
  const message = isRecord(body.error) ? error.message : typeof body.error === 'string' ? body.error : body.message
  const line =
    typeof message === 'string'
      ? message
          .trim()
          .split(/[\r\n]/, 1)[0]!
          .slice(0, mostCharacters)
      : ''
  return { code: error.code, host: typeof error.host === 'string' && error.host ? error.host : null, line }
}

const refusals = {
  needs_approval: {
    code: 'network_approval_required',
    sentence: /network access to '([^']+)' requires explicit approval/,
  },
  denied: { code: 'network_denied', sentence: /network access to '([^']+)' was denied/ },
} as const

type RefusalKind = keyof typeof refusals

/** A download that the network settings have stopped. */
function refusalOf(answer: Answer): { kind: RefusalKind; host: string } | null {
  const { code, host, line } = errorOf(answer)
  const kinds = Object.keys(refusals) as RefusalKind[]
  const kind =
    kinds.find((name) => refusals[name].code === code) ?? kinds.find((name) => refusals[name].sentence.test(line))
  const named = kind && (host ?? refusals[kind].sentence.exec(line)?.[1])
  return kind && named ? { kind, host: named } : null
}

export function networkRefusalText(answer: Answer): string | null {
  const refusal = refusalOf(answer)
  return refusal && translate(`network.${refusal.kind}`, { host: refusal.host })
}

/** The host that the person can allow. */
export function networkApprovalHost(answer: Answer): string | null {
  const refusal = refusalOf(answer)
  return refusal?.kind === 'needs_approval' ? refusal.host : null
}

export const responseProblemText = (answer: Answer): string | null =>
  networkRefusalText(answer) ?? (errorOf(answer).line || null)

export interface SkillResult {
  ok: boolean
  problem: string | null
  approvalHost: string | null
}

/** How an action on a plugin, a catalog or a feature has ended. */
export interface AppsResult extends SkillResult {
  /** The network settings have stopped it. */
  refused: boolean
  body?: unknown
}

export function toSkillResult(answer: Answer): SkillResult {
  if (answer && isDone(answer)) return { ok: true, problem: null, approvalHost: null }
  return { ok: false, problem: responseProblemText(answer), approvalHost: networkApprovalHost(answer) }
}

export function toAppsResult(answer: Answer): AppsResult {
  const result = toSkillResult(answer)
  return { ...result, refused: !result.ok && refusalOf(answer) !== null, ...(answer && { body: answer.body }) }
}
