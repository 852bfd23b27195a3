/** Signing in and out, as pages ask for it. Whoever was there before, their conversations end with it. */
import type { Handlers } from '#core/channels/types.ts'
import type { SignInRequest } from '#core/records/account.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { HostStates } from '#main/state/state.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { WindowContext } from '#main/windows/context.ts'

export type SignInResult = 'signed-in' | 'cancelled' | 'failed' | 'timeout' | 'unavailable'

export interface SignInService {
  /** Through the system's browser; `engine` gives the Engine that is to hold the account. */
  beginSignIn(request: SignInRequest, engine: () => Promise<EngineSupervisor | null>): Promise<SignInResult>
  abandonSignIn(): unknown
  signOutAccount(engine: EngineSupervisor | null): Promise<unknown>
}

export interface SignInNeeds {
  account: SignInService
  engines: {
    accountEngineFor(window: WindowContext): EngineSupervisor | null
    ensureAccountEngine(window: WindowContext): Promise<EngineSupervisor | null>
  }
  state: Pick<HostStates, 'hostStateFor' | 'broadcastHostState'>
  texts: Pick<HostTexts, 'hostTranslate'>
  /** Ends every open conversation that belongs to an account. */
  endSubscriptions(): void
  logError(context: string, error: unknown): void
}

export function signInHandlers({ account, engines, state, texts, endSubscriptions, logError }: SignInNeeds) {
  return {
    // Answers with the host state whatever the outcome. A service that rejects is logged and
    // counts as 'failed', so the page's call still resolves. The Engine is handed over as a
    // function, so ensureAccountEngine runs only if the service calls it.
    async 'vl:sign-in'(window, request) {
      const result = await account
        .beginSignIn(request, () => engines.ensureAccountEngine(window))
        .catch((error): SignInResult => {
          logError('sign-in', error)
          return 'failed'
        })
      // A cancelled, failed or timed-out attempt leaves the open conversations running.
      if (result === 'signed-in') endSubscriptions()
      state.broadcastHostState()
      const answer = state.hostStateFor(window)
      // Fills in the text only where the state has no message yet; one that is already there
      // stays.
      if (result === 'unavailable') answer.account.message ??= texts.hostTranslate('signin.unavailable')
      return answer
    },
    async 'vl:sign-in-cancel'() {
      await account.abandonSignIn()
      state.broadcastHostState()
    },
    // Nothing is caught here, unlike in signing in: if signOutAccount rejects, the conversations
    // stay open, no state is broadcast and the page's call rejects. The conversations end before
    // the broadcast and before the state for the answer is read.
    async 'vl:sign-out'(window) {
      await account.signOutAccount(engines.accountEngineFor(window))
      endSubscriptions()
      state.broadcastHostState()
      return state.hostStateFor(window)
    },
  } satisfies Partial<Handlers<WindowContext>>
}
