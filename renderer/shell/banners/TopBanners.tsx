/*
 * Stacks the banners above the window in a fixed order: a newer Engine, an application update, an
 * agent at the screen, and the last run. Each decides from the host's state, or from its own
 * store, whether it shows, and draws nothing otherwise, so several can stand at once. Buttons call
 * the host, and failures of those calls are swallowed here.
 */
import { type ReactNode, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { RefreshIcon, RescueIcon } from '#renderer/kit/icons/icons.ts'
import { Banner } from './Banner.tsx'
import { ComputerUseBar } from './ComputerUseBar.tsx'
import { UpdateRow } from './UpdateRow.tsx'

export function TopBanners(): ReactNode {
  // `translate` is a plain call that React can't follow. Drawing again from here on a change of
  // language renews the words of the banners below.
  useLocale()
  return (
    <>
      <UpdatedBanner />
      <UpdateRow />
      <ComputerUseBar />
      <LastRunBanner />
    </>
  )
}

/** Another build of the Engine answers than the one that this page was made for. */
function UpdatedBanner() {
  const isUpdated = useHost(({ state }) => state.updatedEngine)
  const api = useHost(({ api }) => api)
  if (!isUpdated) return null
  // If the reload fails, the banner stays, since `updatedEngine` is still set, and the button can
  // be pressed again.
  const reload = () => void api.reload().catch(() => {})
  return (
    <Banner
      icon={RefreshIcon}
      data-updated-banner=""
      actions={
        <Button variant="primary" onClick={reload}>
          {translate('action.reload')}
        </Button>
      }
    >
      {translate('engine.updated')}
    </Banner>
  )
}

function LastRunBanner() {
  const api = useHost(({ api }) => api)
  const isUnexpected = useHost(({ state }) => state.lastRun === 'unexpected')
  const unreadable = useHost(({ state }) => state.unreadableSessions ?? 0)
  // Kept in the component, so a later state that still says 'unexpected' doesn't bring the banner
  // back while this stays mounted.
  const [isDismissed, setDismissed] = useState(false)
  const [isCopied, setCopied] = useState(false)
  if (isDismissed || !(isUnexpected || unreadable > 0)) return null

  // The host shows first what it would copy, and the person may say no.
  const copy = () => void api.copyDiagnostics().then(setCopied, () => {})
  // Hides the banner at once without waiting for the host. A failed call doesn't bring it back.
  function dismiss() {
    setDismissed(true)
    api.dismissLastRun().catch(() => {})
  }
  // When both hold, the unreadable sessions are named and the unexpected end is not.
  const about = unreadable > 0 ? 'diagnostics.sessions_unreadable' : 'diagnostics.closed_unexpectedly'
  return (
    <Banner
      icon={RescueIcon}
      data-last-run=""
      data-unreadable-sessions={unreadable > 0 ? unreadable : undefined}
      actions={
        <>
          {!isCopied && (
            <Button data-last-run-copy="" onClick={copy}>
              {translate('diagnostics.copy')}
            </Button>
          )}
          <Button variant="ghost" onClick={dismiss}>
            {translate('ui.notice.dismiss')}
          </Button>
        </>
      }
    >
      {translate(isCopied ? 'diagnostics.copied' : about)}
    </Banner>
  )
}
