/** Sending to a shared conversation. The platform queues behind a running turn by itself. */
import { isForPeople } from '#core/people/forPeople.ts'
import { loadPlatformModelProviders, validatePlatformRoute } from '#renderer/composer/models/platformProviders.ts'
import { sendCloudDraft } from '#renderer/foundation/kept/cloudDraft.ts'
import type { ComposerResult, PreparedDraft } from '#renderer/foundation/kept/draft.ts'
import { ensureModelKey, keyProblem } from '#renderer/composer/models/cloud/keyAsk.ts'
import { rememberRoute, routeOf } from '#renderer/composer/models/cloud/routes.ts'
import { refusal } from './delivery.ts'
import type { ModelFields, ThreadState } from '#renderer/foundation/thread/types.ts'
import type { OutboxParts } from './types.ts'

/** The agent doesn't answer words between people. */
export const isForOthers = ({ people, me }: ThreadState, text: string): boolean =>
  isForPeople(
    text,
    [...people.values()].flatMap(({ id, name }) => (id === me ? [] : name)),
  )

export async function sendShared(parts: OutboxParts, text: string, draft: PreparedDraft): Promise<ComposerResult> {
  const { id, person, scope, session, host, rights } = parts
  const { commands, store } = session
  const { api, state } = host.getState()
  const { solo, owner } = rights()
  /** The computer may have lost it since the last message. Only the owner can give it another one. */
  async function missingKey(model: ModelFields) {
    if (!owner || store.getState().activeTurnId !== null) return null
    const key = await ensureModelKey(commands, model)
    return key === 'ready' ? null : refusal(keyProblem(key))
  }
  const needsKey = !solo && !isForOthers(store.getState(), text)
  if (!solo) return (needsKey && (await missingKey({}))) || sendCloudDraft(api, person, id, commands, text, draft)

  // Whoever is alone there chooses the model, and the account's models may have changed since.
  const { incarnation } = state.account
  const chosen = routeOf(scope)
  let route = chosen
  if (chosen?.reasoning_effort && person !== null) {
    const providers = await loadPlatformModelProviders(api, person, incarnation).catch(() => null)
    if (!providers || providers.failed) return refusal('cloud_key.check_failed')
    route = validatePlatformRoute(chosen, providers.rows)
    if (!route) return refusal('settings.choose_model')
    const isStillChosen = JSON.stringify(routeOf(scope)) === JSON.stringify(chosen)
    if (!route.reasoning_effort && isStillChosen) rememberRoute(scope, route)
  }
  const { reasoning_effort: effort, ...model } = { ...route }
  const missing = await missingKey(model)
  if (missing) return missing
  const { account } = host.getState().state
  if ((account.person?.id ?? null) !== person || account.incarnation !== incarnation) return refusal('outcome.not_sent')
  return sendCloudDraft(api, person, id, commands, text, draft, effort, model)
}
