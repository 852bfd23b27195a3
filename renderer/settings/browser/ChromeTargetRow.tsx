/** Lets the browser's companion reach the Engine of this window's folder. */
import { type ReactNode, useEffect, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import styles from './browser.module.css'

/** The folder that was chosen here; it stays so while this page is away. */
let chosen: string | null = null

/**
 * `changed` and `unavailable` share one text, so the person sees no difference between them.
 */
const notices = {
  selected: 'chrome_target.selected',
  disconnected: 'chrome_target.disconnected',
  changed: 'chrome_target.unavailable',
  unavailable: 'chrome_target.unavailable',
} as const

/**
 * The choice and the notice both carry the folder they belong to and show only while it is the
 * current one. A notice for folder A is gone as soon as the window is at B.
 */
export function ChromeTargetRow(): ReactNode {
  const { api, host, ready } = useSettingsWindow()
  const [running, setRunning] = useState<'connect' | 'disconnect' | null>(null)
  const [notice, setNotice] = useState<{ folder: string; status: keyof typeof notices } | null>(null)
  // Null also while nothing is ready or the host is a replay. Connect is disabled then, and `run`
  // returns before it asks anything.
  const folder = ready && !host.replay ? host.workspace : null
  const isChosen = folder !== null && chosen === folder
  // Has no dependency list, so it runs after each render. Going from folder A to B and back to A
  // therefore doesn't bring back the old choice.
  useEffect(() => {
    // The host withdraws it as soon as the folder or its Engine goes.
    if (chosen !== folder) chosen = null
  })

  async function run(command: 'connect' | 'disconnect') {
    if (folder === null) return
    setRunning(command)
    // A rejected call becomes the status `unavailable`, so the lines below run in that case too
    // and `running` is cleared.
    const { status } = await api.chromeTarget(command).catch(() => ({ status: 'unavailable' as const }))
    // Connect with another status than `selected` drops the choice. Disconnect that ends
    // `unavailable` keeps it, so its button stays for another try. Setting `chosen` draws nothing
    // by itself; the state set below does.
    if (status === 'selected') chosen = folder
    else if (command === 'connect' || status !== 'unavailable') chosen = null
    // This is the folder at the time of the click, so an answer that comes after a move to another
    // folder isn't shown there.
    setNotice({ folder, status })
    setRunning(null)
  }

  const connect = translate('chrome_target.connect')
  return (
    <SettingRow
      id="chrome_target"
      label={connect}
      line={translate('chrome_target.line')}
      extra={
        <div role="status">
          {isChosen && <StatusLine state="ready" word={translate('chrome_target.status_ready')} />}
          {notice?.folder === folder && <p className={styles.summary}>{translate(notices[notice.status])}</p>}
        </div>
      }
      control={
        <div className={styles.buttons}>
          {isChosen && (
            <Button variant="ghost" disabled={running !== null} onClick={() => void run('disconnect')}>
              {translate('settings.disconnect')}
            </Button>
          )}
          <Button
            loading={running === 'connect'}
            disabled={running !== null || folder === null}
            onClick={() => void run('connect')}
          >
            {connect}
          </Button>
        </div>
      }
    />
  )
}
