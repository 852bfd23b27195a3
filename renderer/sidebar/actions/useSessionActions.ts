import { createContext, useContext, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { stopConversation } from '#renderer/composer/sending/outboxes.ts'
import { AppContext, HostContext, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { placeOf } from '#renderer/shell/actions/place.ts'
import { createMarks } from './marks.ts'
import { createSessionActions, type SessionActions } from './sessionActions.ts'
import { withdrawUndoOfOthers } from './undo.ts'

/** The actions of one list, and what they leave on its rows. Both stay the same, so that no row is drawn again for them. */
export function useListActions(onNavigate: () => void) {
  const [marks] = useState(createMarks)
  const api = useHost(({ api }) => api)
  const signedIn = useHost(({ state }) => state.account.person?.id ?? null)
  const host = useContext(HostContext)!
  const app = useContext(AppContext)!
  const registry = useRegistry()
  const toasts = useToastManager()
  const navigate = useRef(onNavigate)
  useLayoutEffect(() => {
    navigate.current = onNavigate
  })
  useEffect(() => withdrawUndoOfOthers(signedIn), [signedIn])

  const actions = useMemo(() => {
    const person = () => host.getState().state.account.person?.id ?? null
    const place = () => placeOf(host.getState(), app.getState())
    const onNavigate = () => navigate.current()
    const stopTurn = (id: string) => stopConversation(registry, host, id)
    return createSessionActions({ api, app, registry, toasts, marks, person, stopTurn, place, onNavigate })
  }, [api, host, app, registry, toasts, marks])
  return { marks, actions }
}

export const SessionActionsContext = createContext<SessionActions | null>(null)

export const useSessionActions = (): SessionActions => useContext(SessionActionsContext)!
