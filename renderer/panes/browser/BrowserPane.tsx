/** A web browser beside the conversation, which the agent uses too. */
import { type ReactNode, useCallback, useState, useSyncExternalStore } from 'react'
import { systemClock } from '#core/clock.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { PaneProps } from '#renderer/panes/panel/pane.ts'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'
import styles from './browser.module.css'
import { createSideBrowser, type SideBrowser } from './sideBrowser.ts'
import { SideBrowserView } from './SideBrowserView.tsx'
import { WhoseBrowser, type WhoseBrowserProps } from './slots.ts'
import { activeBrowserTab } from './tabs.ts'

/**
 * Joins the host's browser to the pane. `WhoseBrowser` gets both the view and a short word on what
 * this pane's own browser holds. Without a host for it, a notice takes the view's place.
 */
export default function BrowserPane({ visible }: PaneProps): ReactNode {
  useLocale()
  const host = useHost(({ api }) => api.browser)
  // Only an engine that is ready has its message shown here.
  const message = useHost(({ state: { engine } }) => (engine.state === 'ready' ? engine.message : null))
  // The initializer runs once per mount, so the same browser, with its tabs, lasts through all
  // renders.
  const [browser] = useState(() => host && createSideBrowser(host, systemClock))
  const own = useOwnPage(browser ?? null)
  return (
    <RestingPane visible={visible}>
      <section aria-label={translate('pane.browser')} data-pane="browser" className={styles.pane}>
        {message && <Notice className={styles.notice}>{message}</Notice>}
        <WhoseBrowser visible={visible} own={own}>
          {host && browser ? (
            <SideBrowserView host={host} browser={browser} />
          ) : (
            <Notice className={styles.notice}>{translate('browser.waiting')}</Notice>
          )}
        </WhoseBrowser>
      </section>
    </RestingPane>
  )
}

function useOwnPage(browser: SideBrowser | null): WhoseBrowserProps['own'] {
  // Kept stable, since a new function on each render would make React subscribe anew each time.
  const subscribe = useCallback((hear: () => void) => browser?.store.subscribe(hear) ?? (() => {}), [browser])
  return useSyncExternalStore(subscribe, () => {
    if (!browser) return 'none'
    const { isReady, tabs } = browser.store.getState()
    // Null until the store is ready, so that an early state isn't taken for an empty tab. The
    // snapshot is a plain word: React compares it by identity, and a fresh object each time would
    // render without end.
    return isReady ? (activeBrowserTab(tabs).url === null ? 'empty' : 'page') : null
  })
}
