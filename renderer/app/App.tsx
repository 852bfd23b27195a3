/** A main window: its state, and which of its pages it shows. */
import { type ReactNode, useSyncExternalStore } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { readHash, subscribeHash } from '#renderer/foundation/routes/hash.ts'
import { navigateTo } from '#renderer/foundation/routes/navigation.ts'
import { parseRoute } from '#renderer/foundation/routes/routes.ts'
import { AppStateProvider } from '#renderer/foundation/state/AppStateProvider.tsx'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useFocusRecovery } from '#renderer/shell/stores/focusRecovery.ts'
import { fetchMainWindow } from './mainWindow.ts'
import { SkipLink } from './SkipLink.tsx'
import { UnsavedEditsProvider } from './slots.ts'

export const MainWindow = lazyPart(fetchMainWindow)
const InvitePage = lazyPart(async () => (await import('./invite/InvitePage.tsx')).InvitePage)
const WebWelcomePage = lazyPart(async () => (await import('./welcome/WelcomePages.tsx')).WebWelcomePage)
const EngineWelcomePage = lazyPart(async () => (await import('./welcome/WelcomePages.tsx')).EngineWelcomePage)

export function App({ api, first }: { api: HostApi; first: HostState | null }): ReactNode {
  return (
    <AppStateProvider api={api} toasts={pageToasts} first={first}>
      <Edits>
        <AppGate />
      </Edits>
    </AppStateProvider>
  )
}

/**
 * The owner is a string because strings compare by value: an array built in the selector would be
 * a new one each time. With nobody there it is `[null,null]`.
 */
function Edits({ children }: { children: ReactNode }) {
  // A property, never a key: the window isn't built anew because the account has arrived.
  const owner = useHost(({ state: { account } }) =>
    JSON.stringify([account.person?.id ?? null, account.incarnation ?? null]),
  )
  return <UnsavedEditsProvider owner={owner}>{children}</UnsavedEditsProvider>
}

const goHome = () => navigateTo({ kind: 'home' }, true)

/**
 * Chooses between the welcome pages, an invitation and the main window. All hooks run before the
 * first return, since React needs the same ones in the same order at every render.
 */
export function AppGate(): ReactNode {
  useFocusRecovery()
  const route = parseRoute(useSyncExternalStore(subscribeHash, readHash))
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  // Being signed in isn't enough: until the person is known too, this counts as signed out.
  const isSignedIn = useHost(({ state: { account } }) => account.signedIn && account.person !== null)

  if (!HOST_CAN.desktop && !HOST_CAN.platform && !isReady) return <EngineWelcomePage />
  // A host without a platform ignores the address of an invitation and goes on as if there were
  // none.
  const token = HOST_CAN.platform && route.kind === 'invite' ? route.token : null
  // On this computer the window is there even for somebody signed out; elsewhere it needs a
  // person. Somebody signed out who opens an invitation on the web thus sees the invitation alone,
  // with no window below it, and one who is signed in gets both, the window marked as covered.
  const hasWindow = HOST_CAN.thisComputer || isSignedIn
  if (token === null && !hasWindow) return <WebWelcomePage />
  // An invitation takes nothing away: terminals, pages and the place one was reading live on below it.
  return (
    <>
      {token === null ? <SkipLink /> : <InvitePage token={token} onDone={goHome} />}
      {hasWindow && <MainWindow covered={token !== null} />}
    </>
  )
}
