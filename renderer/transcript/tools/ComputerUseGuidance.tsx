/*
 * Offers to turn Computer Use on, right where a call has failed for want of it. A click asks the
 * host to enable it, and the answer decides what follows: a toast with the error, the settings
 * page when a Mac still withholds a permission, or a ready mark in place of the button. The state
 * is local to this one notice and starts at off each time it is mounted.
 */
import { type ReactNode, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ComputerUseState } from '#core/records/computerUse.ts'
import { openSettings } from '#renderer/foundation/routes/navigation.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { SettingsSlot } from '#renderer/shell/slots.ts'
import styles from './tools.module.css'

/** A Mac lets nothing see its screen or press its keys until the person has said so in the system's settings. */
const lacksPermission = ({ platform, permissions }: ComputerUseState) =>
  platform === 'darwin' && (permissions.accessibility !== 'granted' || permissions.screenRecording !== 'granted')

/** Under a call that failed because Computer Use is off. */
export function ComputerUseGuidance(): ReactNode {
  // A host may have no such API. Then the text stands alone, without any buttons.
  const computerUse = useHost(({ api }): HostApi['computerUse'] | undefined => api.computerUse)
  const toasts = useToastManager()
  // Ready is reached only through a click here that succeeded; it isn't read from the host
  // beforehand.
  const [state, setState] = useState<'off' | 'enabling' | 'ready'>('off')
  const ready = translate('computer_use.status.ready')

  async function enable() {
    setState('enabling')
    // A rejected call becomes undefined, so it ends in the same general toast as no answer at all.
    const answer = await computerUse?.setEnabled(true).catch(() => undefined)
    // Back to off before the answer is looked at, so the button can be pressed again after an
    // error or a trip to the settings. Only full success moves on to ready.
    setState('off')
    if (!answer || answer.error) toasts.add({ title: answer?.error ?? translate('actions.not_done') })
    else if (answer.enabled && lacksPermission(answer)) openSettings('computer')
    else if (answer.enabled) {
      // Reached only when it is enabled and, on a Mac, both permissions are granted.
      setState('ready')
      toasts.add({ title: ready })
    }
  }

  return (
    <div
      className={styles.advice}
      data-computer-use-guidance=""
      data-computer-use-enabled={state === 'ready' ? '' : undefined}
    >
      <p>{translate('computer_use.guidance')}</p>
      {computerUse && (
        <div className={styles.buttons}>
          {state === 'ready' ? (
            <StatusLine state="ready" word={ready} />
          ) : (
            <Button loading={state === 'enabling'} data-computer-use-enable="" onClick={enable}>
              {translate('computer_use.enable')}
            </Button>
          )}
          {isFilled(SettingsSlot) && (
            <Button variant="ghost" data-computer-use-open-settings="" onClick={() => openSettings('computer')}>
              {translate('computer_use.open_settings')}
            </Button>
          )}
        </div>
      )}
    </div>
  )
}
