/** What the dialog was opened for. Elsewhere, or for somebody else, it would connect what nobody asked for. */
import type { HostState } from '#core/records/hostState.ts'

export interface ConnectPlace {
  workspace: string | null
  person: string | null
  /** These two can be unknown for a moment, as while the person signs in elsewhere. */
  incarnation: string | null
  source: string | null
}

export const placeOf = ({ workspace, account, engine }: HostState): ConnectPlace => ({
  workspace,
  person: account.person?.id ?? null,
  incarnation: account.incarnation ?? null,
  source: engine.source,
})

/** The place with what is known by now, or null when it is another one. */
export function samePlace(known: ConnectPlace, now: ConnectPlace): ConnectPlace | null {
  const incarnation = now.incarnation ?? known.incarnation
  const source = now.source ?? known.source
  const isSame =
    known.workspace === now.workspace &&
    known.person === now.person &&
    (known.incarnation ?? incarnation) === incarnation &&
    (known.source ?? source) === source
  return isSame ? { ...now, incarnation, source } : null
}
