import { type ReactNode, useRef, useState } from 'react'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { deleteAutomation } from '#renderer/foundation/schedule/client.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { setRoutinesAsk } from '#renderer/shell/stores/routines.ts'

const afterClosingMs = 100

export function DeleteRoutineDialog({ id, name }: { id: string; name: string }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const isHere = useIsHere()
  const cancel = useRef<HTMLButtonElement>(null)
  const [busy, setBusy] = useState(false)

  async function remove() {
    setBusy(true)
    const problem = await deleteAutomation(api, id)
    if (isHere()) setRoutinesAsk(null)
    // The dialog gives the focus back to a row that is gone.
    afterTask(() => {
      if (!focusedElement()) giveFocus(document.querySelector<HTMLElement>('[data-routines-title]'))
    }, afterClosingMs)
    toasts.add({
      title: problem === null ? translateLive('actions.deleted') : problem || translateLive('actions.not_done'),
    })
  }

  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || setRoutinesAsk(null)}
      title={translate('actions.delete_title', { title: name })}
      description={translate('routines.delete_line')}
      closeLabel={translate('action.close')}
      initialFocus={cancel}
      actions={
        <>
          <Button variant="danger" loading={busy} data-delete-confirm="" onClick={() => void remove()}>
            {translate('actions.delete_button')}
          </Button>
          <Button ref={cancel} data-delete-cancel="" onClick={() => setRoutinesAsk(null)}>
            {translate('action.cancel')}
          </Button>
        </>
      }
    />
  )
}
