/** What can be done with an environment as a whole. Both end at the first computer that doesn't do as it is told. */
import { asAccount, type PlatformHost } from '#renderer/foundation/cloud/call.ts'
import { eraseComputer, pauseComputer } from '#renderer/foundation/cloud/computers.ts'
import type { EnvironmentRowState } from '#renderer/foundation/cloud/board.ts'
import {
  archiveEnvironment,
  environmentRefusalText,
  setDefaultEnvironment,
} from '#renderer/foundation/cloud/environments.ts'
import { refreshComputers, refreshPlaces } from '#renderer/foundation/cloud/stores.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

type StopOutcome = Awaited<ReturnType<typeof pauseComputer>>

/** One that only waits until it is idle doesn't keep the next from stopping. */
export async function stopComputers(host: PlatformHost, person: string, ids: readonly string[]): Promise<StopOutcome> {
  let outcome: StopOutcome = { kind: 'stopped' }
  for (const id of ids) {
    const one = await pauseComputer(asAccount(host, person), id)
    if (one.kind === 'waiting') outcome = one
    else if (one.kind !== 'stopped') return one
  }
  return outcome
}

export function stopOutcomeWords(outcome: StopOutcome, name: string): string {
  if (outcome.kind === 'stopped') return translate('env.stopped', { name })
  if (outcome.kind === 'reauth') return translate('session.reauth_required')
  if (outcome.kind !== 'refused') return translate(`env.stop_${outcome.kind}`, { name })
  const failed = translate('env.stop_failed', { name })
  return outcome.code ? `${failed} ${translate('env.reason', { code: outcome.code })}` : failed
}

/** What went wrong; null when all is gone. */
export type DeleteProblem = { words: string; needsSignIn: boolean } | null

/** `next` becomes the default one in its place. */
export async function deleteEnvironment(
  host: PlatformHost,
  person: string,
  { env, computerIds }: EnvironmentRowState,
  next: EnvironmentRowState | null,
): Promise<DeleteProblem> {
  const own = asAccount(host, person)
  const stopped = (why = '') => ({
    words: `${translate('env.delete_stopped', { name: env.name })} ${why}`.trim(),
    needsSignIn: false,
  })
  for (const id of computerIds) {
    const outcome = await eraseComputer(own, id)
    await refreshComputers()
    if (outcome.kind === 'erased') continue
    void refreshPlaces()
    if (outcome.kind !== 'reauth')
      return stopped(outcome.kind === 'refused' && outcome.code ? translate('env.reason', { code: outcome.code }) : '')
    const words = id === computerIds[0] ? translate('session.reauth_required') : stopped().words
    return { words, needsSignIn: true }
  }
  if (next) await setDefaultEnvironment(own, next.env.id, next.env.revision)
  const archived = await archiveEnvironment(own, env.id)
  await refreshPlaces()
  // The answer to an earlier try may have been lost.
  const isGone = archived.ok || archived.refusal.gate === 'archived' || archived.refusal.gate === 'gone'
  return isGone ? null : stopped(environmentRefusalText(archived.refusal))
}
