/**
 * Where every window begins. Only what can't wait is here; the page itself is fetched while the host tells what the window
 * is about. Until it is drawn, index.html has a text for the case that it never comes.
 */
import '#core/look/index.css'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { wantedLocale } from '#renderer/foundation/page/wantedLocale.ts'
import { fetchTexts } from '#renderer/foundation/texts/files.ts'
import { hearTypedAhead } from '#renderer/vuzez/floating/typedAhead.ts'
import { prefetchMainWindow } from './mainWindow.ts'
import { type PageKind, pageKind } from './pageKind.ts'

// The page itself asks again, and hears why they didn't come.
fetchTexts(wantedLocale())?.catch(() => {})

const root = document.getElementById('root')
const kind = pageKind(location.hash)
if (kind === 'floating') {
  hearTypedAhead()
  import('./floatingPage.tsx').then(({ showFloatingPage }) => root && showFloatingPage(root)).catch(reportError)
} else begin(kind)

function begin(kind: Exclude<PageKind, 'floating'>) {
  const { ridavuz: host } = globalThis as unknown as PageGlobals
  const first = kind === 'main' ? host.state() : null
  const page = import('./page.tsx')
  if (kind === 'main') void prefetchMainWindow()

  // A page that never came has nothing that could be lost.
  host.onCheckDrafts?.(() =>
    page.then(
      ({ checkDrafts }) => checkDrafts(host),
      () => ({ saved: true, active: false }),
    ),
  )

  if (root)
    Promise.all([page, first]).then(([{ showPage }, state]) => showPage(root, { kind, host, state }), reportError)
}
