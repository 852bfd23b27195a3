/*
 * Draws the settings row that clears browsing data, with a dialog that asks first. The dialog's
 * danger button runs `clear`, which waits for the host. Success closes the dialog and shows a
 * toast; failure shows a toast but leaves the dialog open, so the person can try again from there.
 */
import { type ReactNode, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

export function BrowsingDataRow({ host }: { host: HostApi['browserPrefs'] }): ReactNode {
  const { toaster, ...toasts } = useToastManager()
  // Gets the first focus in the dialog, so that a key pressed too early lands on Cancel and not on
  // the button that deletes.
  const cancel = useRef<HTMLButtonElement>(null)
  const [isOpen, setOpen] = useState(false)
  // While true, the dialog's requests to open or close are dropped and Cancel is disabled, so the
  // question stays until the host has answered.
  const [isClearing, setClearing] = useState(false)

  async function clear() {
    setClearing(true)
    try {
      await host.clearData()
      setOpen(false)
      toaster.success(translate('settings.browser.cleared'))
    } catch {
      toasts.add({ title: translate('settings.not_saved') })
    }
    // Runs after success and failure alike, because the catch ends the error there. Without it the
    // dialog would stay locked.
    setClearing(false)
  }
  const action = translate('settings.browser.clear')
  return (
    <SettingRow
      id="browsing_data"
      label={translate('settings.row.browsing_data')}
      line={translate('settings.row.browsing_data.line')}
      control={
        <ModalDialog
          open={isOpen}
          onOpenChange={(open) => isClearing || setOpen(open)}
          trigger={<Button>{action}</Button>}
          title={translate('settings.browser.clear_confirm_title')}
          description={translate('settings.browser.clear_confirm_body')}
          closeLabel={translate('action.cancel')}
          initialFocus={cancel}
          actions={
            <>
              <Button ref={cancel} variant="ghost" disabled={isClearing} onClick={() => setOpen(false)}>
                {translate('action.cancel')}
              </Button>
              <Button variant="danger" loading={isClearing} onClick={() => void clear()}>
                {action}
              </Button>
            </>
          }
        />
      }
    />
  )
}
