/*
 * Joins the signed-in person's id and the account's incarnation into one object, memoized so that
 * it stays the same between renders until either value changes and can serve as an effect's
 * dependency.
 */
import { useMemo } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { Account } from './call.ts'

/** Null while nobody is signed in, or where there is no platform. */
export function useAccount(): Account | null {
  const accountId = useHost(({ state: { account } }) => (account.signedIn && account.person?.id) || null)
  const accountIncarnation = useHost(({ state }) => state.account.incarnation ?? null)
  return useMemo(
    () => (HOST_CAN.platform && accountId && accountIncarnation ? { accountId, accountIncarnation } : null),
    [accountId, accountIncarnation],
  )
}
