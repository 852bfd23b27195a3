/**
 * What requests and streams need of the person's account, and the one question that they ask again after every wait:
 * is it still the same person? That an Engine can't say so for a moment, because it restarts or the computer has slept,
 * is no reason to treat anybody as signed out.
 */
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { WindowContext } from '#main/windows/context.ts'

export interface PlatformAccount {
  accountIdOf(engine: EngineSupervisor | null): string | null
  /** Sees to it that what is known of the account is fresh; false while its Engine can't say who is signed in. */
  confirmAccount(engine: EngineSupervisor | null): Promise<boolean>
  platformBaseUrl(): URL | null
  platformToken(engine: EngineSupervisor | null): Promise<string | null>
  /** Another token than the one that the platform has refused; null when there is none. */
  refreshPlatformToken(engine: EngineSupervisor | null, rejected: string): Promise<string | null>
  platformFetch: Fetch
  /** The same for event streams, which stay open. */
  platformStreamFetch: Fetch
}

export interface PersonNeeds {
  accountEngineFor(window: WindowContext): EngineSupervisor | null
  account: Pick<PlatformAccount, 'accountIdOf' | 'confirmAccount'>
}

export function createPersonCheck({ accountEngineFor, account }: PersonNeeds) {
  /** Whether anybody can tell who is signed in, be it nobody. */
  async function isPersonKnown(window: WindowContext) {
    const engine = accountEngineFor(window)
    if (account.accountIdOf(engine) !== null) return true
    return (await account.confirmAccount(engine)) && accountEngineFor(window) === engine
  }

  /** `isSame` compares with who was there before. It fails as well while nobody can tell, so then it is asked again. */
  async function comparePerson(window: WindowContext, isSame: () => boolean): Promise<'same' | 'other' | 'unknown'> {
    if (isSame()) return 'same'
    const known = await isPersonKnown(window)
    if (isSame()) return 'same'
    return known ? 'other' : 'unknown'
  }

  return { isPersonKnown, comparePerson }
}
