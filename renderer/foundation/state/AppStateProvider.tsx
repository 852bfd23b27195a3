import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { useFollowedSettingsFile } from '#renderer/foundation/engine/configChanged.ts'
import type { Toasts } from '#renderer/foundation/notices/toasts.ts'
import { useHostState } from '#renderer/foundation/page/hostState.ts'
import { useFollowedSchedule } from '#renderer/foundation/schedule/version.ts'
import { useConversationCovered } from '#renderer/foundation/slots.ts'
import { AppContext, HostContext, LayoutContext, PaneContext, RegistryContext } from './contexts.ts'
import { createWindow, type WindowModel } from './window/window.ts'

interface Props {
  api: HostApi
  toasts: Toasts
  /** What the host has said already, so that nothing waits for it again. */
  first?: HostState | null
  /** Shown until the host has said what the window is about. */
  fallback?: ReactNode
  children: ReactNode
}

/** Gives everything below it the window's state. */
export function AppStateProvider({ api, toasts, first = null, fallback = null, children }: Props) {
  const state = useHostState(api, first)
  useFollowedSettingsFile(state?.engine.settings)
  useFollowedSchedule(state?.engine.schedule)
  if (!state) return fallback
  return (
    <WindowProvider api={api} toasts={toasts} state={state}>
      {children}
    </WindowProvider>
  )
}

function WindowProvider({
  api,
  toasts,
  state,
  children,
}: Pick<Props, 'api' | 'toasts' | 'children'> & { state: HostState }) {
  const [model] = useState(() => createWindow({ api, toasts, first: state }))
  useLayoutEffect(() => model.start(), [model])
  // Nobody below has seen the new state yet: host, lists and conversations change together.
  useLayoutEffect(() => model.setHost(state), [model, state])
  return (
    <HostContext value={model.host}>
      <RegistryContext value={model.roster}>
        <AppContext value={model.app}>
          <LayoutContext value={model.layout}>
            <PaneContext value={model.panes}>
              <Cover model={model} />
              {children}
            </PaneContext>
          </LayoutContext>
        </AppContext>
      </RegistryContext>
    </HostContext>
  )
}

function Cover({ model }: { model: WindowModel }) {
  const covered = useConversationCovered()
  useEffect(() => model.setCovered(covered), [model, covered])
  return null
}
