/** The dialog in any window, outside of whatever the window shows: it knows its host by itself. */
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { createStore } from 'zustand/vanilla'
import type { HostApi, PageGlobals } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { useHostState } from '#renderer/foundation/page/hostState.ts'
import { closeConnect, type ConnectRequest, useConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { HostContext, type HostView } from '#renderer/foundation/state/contexts.ts'
import { ConnectDialog } from './ConnectDialog.tsx'
import { placeOf, samePlace } from './place.ts'

export function ConnectHost(): ReactNode {
  const request = useConnectRequest()
  const { ridavuz: api } = globalThis as unknown as Partial<PageGlobals>
  return request && api ? <ConnectScope key={subjectOf(request)} api={api} request={request} /> : null
}

/** Another subject is another dialog. */
const subjectOf = ({ provider, replace, ask, threadId, agent, fleetModels }: ConnectRequest) =>
  JSON.stringify([provider, replace, ask, threadId, agent, fleetModels].map((part) => part || null))

interface ScopeProps {
  api: HostApi
  request: ConnectRequest
}

function ConnectScope({ api, request }: ScopeProps): ReactNode {
  const state = useHostState(api)
  const isHere = useIsHere(state)
  return state && isHere ? <Scoped {...{ api, state, request }} /> : null
}

/** False once the window is about something else; the dialog is asked to close then. */
function useIsHere(state: HostState | null): boolean {
  const known = useRef(state && placeOf(state))
  const [isHere, setHere] = useState(true)
  useEffect(() => {
    if (!state) return
    const now = placeOf(state)
    const same = known.current ? samePlace(known.current, now) : now
    if (same) known.current = same
    else {
      setHere(false)
      closeConnect()
    }
  }, [state])
  return isHere
}

function Scoped({ api, state, request }: ScopeProps & { state: HostState }) {
  const { workspace } = state
  const fenced = useMemo(() => fence(api, workspace), [api, workspace])
  const [host] = useState(() => createStore<HostView>(() => ({ state, api: fenced })))
  useEffect(() => host.setState({ state }), [host, state])
  return (
    <HostContext value={host}>
      <ConnectDialog api={fenced} request={request} workspace={workspace} />
    </HostContext>
  )
}

/** What was meant for the Engine of one folder never reaches that of the next. */
const fence = (api: HostApi, workspace: string | null): HostApi => ({
  ...api,
  request: (envelope) =>
    api.request(
      envelope.target === 'engine'
        ? { ...envelope, expectedWorkspace: envelope.expectedWorkspace ?? workspace }
        : envelope,
    ),
})
