import { useContext } from 'react'
import { HostContext } from '#renderer/foundation/state/contexts.ts'
import { readStatus } from '#renderer/foundation/state/workspace/changes.ts'
import { isTrustSkipped } from '#renderer/foundation/state/workspace/trustSkipped.ts'
import { isUntrusted } from '#renderer/foundation/state/workspace/untrusted.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/**
 * Tells why nobody can be sent out yet: the person hasn't been asked whether they trust the folder, or the one in which the
 * conversation works that is to lead them.
 */
export function useTrustObjection(): (leader: string | null) => Promise<string | null> {
  const host = useContext(HostContext)
  return async (leader) => {
    if (!host) return null
    const { api, state } = host.getState()
    const { workspace: folder } = state
    if (isTrustSkipped(folder)) return null
    const places = leader === null ? [null] : [null, leader]
    const known = await Promise.all(places.map((threadId) => readStatus(api, { folder, threadId })))
    return known.some((info) => isUntrusted(info, state)) ? translate('trust.heading') : null
  }
}
