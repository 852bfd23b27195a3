/** What the host state needs of the person's account. */
import type { AccountPerson } from '#core/records/hostState.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'

/**
 * Whether an Engine says that the same person is signed in, by the same sign-in, as when this was made. All Engines share
 * one account, so it need not be the Engine of then. False as well while it can't say.
 */
export type AccountFence = (engine: EngineSupervisor | null) => boolean

export interface AccountView {
  signedIn: boolean
  person: AccountPerson | null
  /** The person is known and must sign in again. */
  expired?: boolean
  message?: string
}

export interface StateAccount {
  /** Null without a platform. */
  platformBaseUrl(): URL | null
  accountView(engine: EngineSupervisor | null): AccountView
  accountIdOf(engine: EngineSupervisor | null): string | null
  captureAccountFence(engine: EngineSupervisor | null): AccountFence
  /**
   * Whether a view without a person means that nobody is signed in. False as long as no status of this Engine was read;
   * true where there can't be an account at all.
   */
  isAccountKnown(engine: EngineSupervisor | null): boolean
}
