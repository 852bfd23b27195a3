/** Tells the log why a connector fails: each reason once, until it has connected again. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { CONNECTOR_NO_ANSWER } from './problems.ts'

export type FailureLog = Partial<Pick<HostApi, 'noteFailure'>>

const MOST_REASONS = 8
/** The log takes no longer ones. */
const MOST_CHARACTERS = 1000

/** By server. All of the page, so that it doesn't matter which part of it has noticed. */
const known = new Map<string, Set<string>>()

export function noteConnectorFailure(
  api: FailureLog,
  server: string,
  text: string | null | undefined,
  connected: boolean,
): void {
  if (connected) known.delete(server)
  const reasons = known.get(server) ?? new Set()
  if (!text || reasons.has(text)) return
  if (reasons.size >= MOST_REASONS) reasons.clear()
  known.set(server, reasons.add(text))
  const reason = text.replaceAll(CONNECTOR_NO_ANSWER, 'no answer')
  api.noteFailure?.('connector', `${server}: ${reason}`.slice(0, MOST_CHARACTERS)).catch(() => {})
}
