/** What was begun in a terminal belongs to one folder, Engine and person. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { engineIdentity } from '#renderer/foundation/page/engineIdentity.ts'

export function engineOwnerKey({ engine, workspace, account }: HostState): string {
  const { source, commit } = engineIdentity(engine)
  return JSON.stringify([
    ...[workspace, source, commit],
    ...[account.signedIn, account.person?.id ?? null, account.incarnation],
  ])
}

/** Asks the host itself: the page may not have heard yet. */
export async function checkEngineOwner(
  api: Pick<HostApi, 'state'>,
  key: string,
): Promise<'owned' | 'changed' | 'unreadable'> {
  const state = await api.state().catch(() => null)
  if (!state) return 'unreadable'
  return state.engine.state === 'ready' && engineOwnerKey(state) === key ? 'owned' : 'changed'
}
