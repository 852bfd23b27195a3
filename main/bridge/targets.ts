/** Where a window's requests and streams go, and with which key. */
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { EngineConnection } from '#main/engine/view.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { PlatformAccount } from './account.ts'

export interface Target {
  base: URL
  token: string | null
  fetch: Fetch
}

/** Whether it is the Engine that a connection leads to, with the same key. */
export const reaches = ({ base, token }: Target, connection: EngineConnection | null) =>
  base.href === connection?.endpoint.href && token === connection.token

export interface TargetNeeds {
  /** For Engines; the platform has its own. */
  fetch: Fetch
  accountEngineFor(window: WindowContext): EngineSupervisor | null
  account: Pick<PlatformAccount, 'platformBaseUrl' | 'platformToken' | 'platformFetch'>
}

export type ResolveTarget = ReturnType<typeof createTargets>

export function createTargets({ fetch, accountEngineFor, account }: TargetNeeds) {
  /** Null when there is nothing to send to. */
  return async function resolveRequestTarget(
    window: WindowContext,
    target: 'engine' | 'platform',
  ): Promise<Target | null> {
    if (target === 'engine') {
      const connection = window.engine?.connection()
      return connection ? { base: connection.endpoint, token: connection.token, fetch } : null
    }
    const base = account.platformBaseUrl()
    if (!base) return null
    return { base, token: await account.platformToken(accountEngineFor(window)), fetch: account.platformFetch }
  }
}
