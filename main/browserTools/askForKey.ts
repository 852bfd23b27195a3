/** The person gives the key of a model provider to the application. The agent only learns whether they did. */
import { type Clock, pause } from '#core/clock.ts'
import type { EngineNeeds } from '#main/engine/needs.ts'
import { readEngineList } from '#main/engine/work.ts'
import type { WindowContext } from '#main/windows/context.ts'

/**
 * The list is cast to this shape without a check at run time, so everything but the id may be
 * absent or null.
 */
interface Provider {
  id: string
  model_provider_id?: string | null
  display_name?: string | null
  credentialState?: string | null
}

/**
 * Milliseconds: five minutes in all, with a pause of one second before each look.
 */
const patience = 300_000
const lookEvery = 1_000

export async function askForKey(
  needs: Pick<EngineNeeds, 'send'> & { clock: Clock },
  context: WindowContext,
  wanted: string,
  isStillThere: () => boolean,
): Promise<string> {
  const { clock } = needs
  const { window } = context
  // The connection is asked for anew on each look, so one that changes during the wait is
  // followed.
  const read = async () =>
    (await readEngineList(context.engine?.connection() ?? null, '/v1/providers', 'providers', needs)) as
      | Provider[]
      | null
  const isWanted = ({ id, model_provider_id }: Provider) => id === wanted || model_provider_id === wanted

  const all = await read()
  if (!all) throw new Error('Ridavuz is not ready in this folder yet.')
  const provider = all.find(isWanted)
  if (!provider) {
    const ids = [...new Set(all.map(({ id }) => id))]
    throw new Error(`Unknown provider. Valid ids: ${ids.join(', ')}`)
  }
  // An empty display name counts as none, hence || and not ??.
  const name = provider.display_name || wanted
  if (provider.credentialState === 'configured') return `${name} is already connected.`

  await window.show()
  // The page gets the provider's own id, since wanted may have matched model_provider_id instead.
  window.page.push('vl:ask-key', provider.id)
  for (const end = clock.elapsed() + patience; clock.elapsed() < end && isStillThere(); ) {
    await pause(clock, lookEvery)
    // A list that can't be read now counts as not connected yet, and the wait goes on.
    const now = (await read())?.find(isWanted)
    if (now?.credentialState === 'configured') {
      return `${name} is connected. The key was saved securely and is not available to you.`
    }
  }
  return 'The person did not finish connecting it. Do not ask for the key in the conversation.'
}
