/** For tests: components in a window of their own, with the real stores on a world that the test speaks for. */
import '#core/look/index.css'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { onTestFinished } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { AppStateProvider } from '#renderer/foundation/state/AppStateProvider.tsx'
import { createWorld, hostState, type World } from '#renderer/foundation/state/testing/world.ts'
import { ToastProvider } from '#renderer/kit/toast/ToastProvider.tsx'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'

interface WindowOptions {
  /** Made beforehand when it should hold conversations from the start. */
  world?: World
  state?: HostState
  /** What the host can beside the world's requests and streams. */
  host?: Partial<HostApi>
}

/** Draws at once, and takes it all away when the test ends. */
export function showInWindow(children: ReactNode, options: WindowOptions = {}) {
  const { world = createWorld(), state = hostState() } = options
  const listeners = new Set<(state: HostState) => void>()
  let current = state
  const api = {
    ...world.host,
    state: async () => current,
    onState(listener: (state: HostState) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    ...options.host,
  } as unknown as HostApi

  const element = document.body.appendChild(document.createElement('div'))
  element.id = 'root'
  const root = createRoot(element)
  const show = (shown: ReactNode) =>
    flushSync(() =>
      root.render(
        <>
          <AppStateProvider api={api} toasts={pageToasts} first={state}>
            {shown}
          </AppStateProvider>
          <ToastProvider />
        </>,
      ),
    )
  show(children)
  onTestFinished(async () => {
    root.unmount()
    element.remove()
    pageToasts.toaster.dismiss()
    localStorage.clear()
    sessionStorage.clear()
    history.replaceState(null, '', location.pathname + location.search)
    // Where it rests, a button of the next test may say its name, and take an Escape that was meant for something else.
    await userEvent.hover(document.documentElement, { position: { x: 0, y: 0 }, force: true })
  })

  /** The host says something new about the window. */
  function tell(next: HostState) {
    current = next
    for (const listener of [...listeners]) listener(next)
  }
  return { world, api, element, show, tell }
}
