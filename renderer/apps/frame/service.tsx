/** Behind some interfaces works a service of the plugin. When that is down, the person hears why nothing happens. */
import { type ReactNode, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PluginAction } from '#core/plugins/messages.ts'
import type { PluginRouteAnswer } from '#core/plugins/records.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import styles from './frame.module.css'

export function useService({ pluginUi }: Pick<HostApi, 'pluginUi'>, mount: string) {
  const [isInTrouble, setInTrouble] = useState(false)
  const [begin] = useState(latest)
  const hasRefused = useRef(false)

  async function look() {
    const isLatest = begin()
    const trouble = await pluginUi.readService(mount).catch(() => null)
    // One that is merely off matters only to somebody who has asked it for something.
    const isDown = trouble === 'failed' || trouble === 'faulted' || (trouble !== null && hasRefused.current)
    if (isLatest()) setInTrouble(isDown)
  }

  /** What it has answered tells too. */
  function heard({ ok, status }: PluginRouteAnswer) {
    if (ok) {
      begin()
      hasRefused.current = false
      setInTrouble(false)
    } else if (status === 503 && !hasRefused.current) {
      hasRefused.current = true
      void look()
    }
  }
  return { isInTrouble, look, heard }
}

export const ServiceTrouble = ({ onAction }: { onAction(action: PluginAction): void }): ReactNode => (
  <div role="status" className={styles.trouble}>
    {translate('plugins.service.unavailable')}
    <Button onClick={() => onAction({ kind: 'command', command: 'plugins.open' })}>
      {translate('command.plugins.open')}
    </Button>
  </div>
)
