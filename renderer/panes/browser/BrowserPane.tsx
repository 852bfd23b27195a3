/** A web browser beside the conversation, which the agent uses too. */
import { type ReactNode, useState } from 'react'
import { systemClock } from '#core/clock.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { PaneProps } from '#renderer/panes/panel/pane.ts'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'
import styles from './browser.module.css'
import { createSideBrowser } from './sideBrowser.ts'
import { SideBrowserView } from './SideBrowserView.tsx'
import { WhoseBrowser } from './slots.ts'

export default function BrowserPane({ visible }: PaneProps): ReactNode {
  useLocale()
  const host = useHost(({ api }) => api.browser)
  const message = useHost(({ state: { engine } }) => (engine.state === 'ready' ? engine.message : null))
  const [browser] = useState(() => host && createSideBrowser(host, systemClock))
  return (
    <RestingPane visible={visible}>
      <section aria-label={translate('pane.browser')} data-pane="browser" className={styles.pane}>
        {message && <Notice className={styles.notice}>{message}</Notice>}
        <WhoseBrowser visible={visible}>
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
