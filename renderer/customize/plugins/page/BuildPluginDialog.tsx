/*
 * Asks whether an agent should begin building a plugin. The dialog is open for as long as it is
 * rendered and keeps no state, so the parent closes it by leaving it out.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'

interface BuildPluginDialogProps {
  onClose(): void
  onStart(): void
}

/**
 * The dialog reports both opening and closing, and onClose runs just for the latter. Starting
 * calls onStart alone, so what happens to the dialog then is up to the parent.
 */
export const BuildPluginDialog = ({ onClose, onStart }: BuildPluginDialogProps): ReactNode => (
  <ModalDialog
    open
    onOpenChange={(open) => open || onClose()}
    title={translate('plugins.by_agent')}
    description={translate('plugins.by_agent_line')}
    closeLabel={translate('action.close')}
    actions={
      <>
        <Button variant="ghost" onClick={onClose}>
          {translate('plugins.not_now')}
        </Button>
        <Button variant="primary" onClick={onStart}>
          {translate('plugins.by_agent_start')}
        </Button>
      </>
    }
  />
)
