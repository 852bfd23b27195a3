/**
 * A name for "this person, by this sign-in, in this window". Work that began under one name must not end under another,
 * so whoever waits compares the names before and after. That nobody can say for a moment who is signed in, or that the
 * window goes to another Engine, changes no name: pages would learn of the new one too late.
 */
import type { AccountFence } from './account.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { WindowContext } from '#main/windows/context.ts'

export interface IncarnationNeeds {
  accountEngineFor(window: WindowContext): EngineSupervisor | null
  account: {
    accountIdOf(engine: EngineSupervisor | null): string | null
    captureAccountFence(engine: EngineSupervisor | null): AccountFence
  }
  uuid(): string
}

export function createIncarnations({ accountEngineFor, account, uuid }: IncarnationNeeds) {
  const all = new WeakMap<WindowContext, { holds: AccountFence; id: string }>()

  /** Null while nobody is signed in, or nobody can tell. */
  return function accountIncarnation(window: WindowContext): string | null {
    const engine = accountEngineFor(window)
    if (account.accountIdOf(engine) === null) return null
    let known = all.get(window)
    if (!known?.holds(engine)) {
      known = { holds: account.captureAccountFence(engine), id: uuid() }
      all.set(window, known)
    }
    return known.id
  }
}
