/*
 * Asks for confirmation before the home of the Vuzez or of a specialist is begun anew. Confirming
 * runs `recycleVuzezHome`, and its result decides what follows: with an id, a toast tells of it
 * and both this dialog and the customize view close. Without one, the dialog stays open and shows
 * the reason, and the person can confirm again.
 */
import { type ReactNode, useState } from 'react'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { closeCustomize } from '#renderer/shell/stores/customize.ts'
import { failed, recycleToastKey } from './homeResult.ts'
import { recycleVuzezHome } from './homes.ts'
import { useHomeNeeds } from './useHomeNeeds.ts'

interface RecycleHomeDialogProps {
  /** Null for the Vuzez itself. */
  member: VuzezIdentity | null
  name: string
  onClose(): void
}

export function RecycleHomeDialog({ member, name, onClose }: RecycleHomeDialogProps): ReactNode {
  const toasts = useToastManager()
  const homeNeeds = useHomeNeeds()
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)

  async function recycle() {
    setBusy(true)
    setProblem(null)
    // The needs are gathered at the click, not at render. A rejection becomes `failed`, so the
    // busy state is cleared in that case too and the person gets a message as after any other
    // failure.
    const result = await recycleVuzezHome({ ...homeNeeds(), member }).catch(() => failed)
    setBusy(false)
    const told = translateLive(recycleToastKey(result), { name })
    if (result.id === null) return setProblem(translate(recycleToastKey(result), { name }))
    toasts.add({ title: told })
    onClose()
    closeCustomize({ restoreFocus: false })
  }
  // Closing is passed on only while nothing runs, because the answer of a running request still
  // has to be shown here.
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || isBusy || onClose()}
      title={translate('vuzez.mode.recycle_title', { name })}
      description={translate('vuzez.mode.recycle_body')}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button disabled={isBusy} onClick={onClose}>
            {translate('action.cancel')}
          </Button>
          <Button variant="primary" loading={isBusy} onClick={() => void recycle()} data-vuzez-recycle-confirm="">
            {translate('vuzez.mode.recycle_confirm')}
          </Button>
        </>
      }
    >
      {problem && <Notice tone="error">{problem}</Notice>}
    </ModalDialog>
  )
}
