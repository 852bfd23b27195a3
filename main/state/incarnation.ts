/**
 * A name for "this person, signed in like this, at this window's Engine". Work that began under one name must not end
 * under another, so whoever waits compares the names before and after.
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

interface Incarnation {
  engine: EngineSupervisor | null
  person: string
  holds: AccountFence
  id: string
}

export function createIncarnations({ accountEngineFor, account, uuid }: IncarnationNeeds) {
  const all = new WeakMap<WindowContext, Incarnation>()

  function accountIncarnation(window: WindowContext): string | null {
    const engine = accountEngineFor(window)
    const person = account.accountIdOf(engine)
    const old = all.get(window)
    if (person !== null && old?.engine === engine && old.person === person && old.holds()) return old.id
    all.delete(window)
    if (person === null) return null
    const holds = account.captureAccountFence(engine)
    if (!holds()) return null
    const id = uuid()
    all.set(window, { engine, person, holds, id })
    return id
  }

  return { accountIncarnation, forget: (window: WindowContext) => void all.delete(window) }
}
