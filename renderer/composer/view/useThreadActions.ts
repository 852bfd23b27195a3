/*
 * Binds the thread actions to one conversation, the host's API and the person signed in. The set
 * is built anew only when one of these changes, so callers can rely on its identity between
 * renders.
 */
import { useContext, useMemo } from 'react'
import { toast } from '#renderer/composer/sending/toast.ts'
import { AppContext, HostContext, useHost } from '#renderer/foundation/state/contexts.ts'
import { placeOf } from '#renderer/shell/actions/place.ts'
import { createThreadActions, type ThreadActions } from './threadActions.ts'

export function useThreadActions({ threadId }: { threadId: string }): ThreadActions {
  const [app, host] = [useContext(AppContext)!, useContext(HostContext)!]
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  return useMemo(() => {
    // A function, so the place is read when an action needs it. The app state below is instead
    // taken once, when the memo is built.
    const place = () => placeOf(host.getState(), app.getState())
    return createThreadActions({ api, app: app.getState(), person, threadId, place, toast })
  }, [api, host, app, person, threadId])
}
