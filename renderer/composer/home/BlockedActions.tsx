/*
 * Shows the Engine's own message, if it has one, above a row of buttons that call the host. Trying
 * again is offered in every case; the settings file, the choice of a folder and the diagnostics
 * depend on what the host can do and what the caller allows. Each press goes through one wrapper,
 * so a failure of any of them ends in the same toast.
 */
import type { EngineView } from '#core/records/hostState.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import styles from './home.module.css'

/** What keeps the Engine from working, and what the person can do about it. */
export function BlockedActions({ engine, offersFolders }: { engine: EngineView; offersFolders: boolean }) {
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  // This also decides which button stands out: showing the file if there is one, otherwise trying
  // again.
  const hasFile = Boolean(engine.settingsFile) && HOST_CAN.desktop

  // Makes a click handler out of a deed, which has to report failure by rejecting its promise.
  const attempt = (deed: () => Promise<unknown>) => () =>
    void deed().catch(() => toasts.add({ title: translateLive('actions.not_done') }))

  async function copyDiagnostics() {
    // The person sees them first, and may think better of it.
    if ((await api.copyDiagnostics()) !== false) toasts.add({ title: translateLive('diagnostics.copied') })
  }

  return (
    <>
      {engine.message && (
        <p role="status" className={styles.hint} dir="auto" data-engine-problem="">
          {engine.message}
        </p>
      )}
      <div className={styles.actions} data-blocked="">
        {hasFile && (
          <Button variant="primary" data-action="show-settings-file" onClick={attempt(() => api.showSettingsFile())}>
            {translate('action.show_file')}
          </Button>
        )}
        <Button variant={hasFile ? 'glass' : 'primary'} data-action="try-again" onClick={attempt(() => api.reload())}>
          {translate('action.try_again')}
        </Button>
        {offersFolders && HOST_CAN.folders && (
          <Button data-action="choose-folder" onClick={attempt(() => api.chooseFolder())}>
            {translate('action.choose_another_folder')}
          </Button>
        )}
        {HOST_CAN.desktop && (
          <Button data-action="copy-diagnostics" onClick={attempt(copyDiagnostics)}>
            {translate('diagnostics.copy')}
          </Button>
        )}
      </div>
    </>
  )
}
