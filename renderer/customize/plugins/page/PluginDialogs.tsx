/*
 * Holds two questions about plugins: whether to remove one, and whether to let an agent build one.
 * Both dialogs are open while they are rendered and only report the choice, so the parent does the
 * work and takes them away.
 */
import { type ReactNode, useRef } from 'react'
import { readableId } from '#renderer/customize/shared/texts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'

interface RemovePluginDialogProps {
  name: string
  onClose(): void
  onRemove(): void
}

export function RemovePluginDialog({ name, onClose, onRemove }: RemovePluginDialogProps): ReactNode {
  // Focus begins on the cancel button, so pressing Enter straight away does not remove the plugin.
  const cancel = useRef<HTMLButtonElement>(null)
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || onClose()}
      initialFocus={cancel}
      title={translate('plugins.remove_title', { name: readableId(name) })}
      description={translate('plugins.remove_line')}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button variant="danger" onClick={onRemove}>
            {translate('plugins.remove_button')}
          </Button>
          <Button ref={cancel} onClick={onClose}>
            {translate('action.cancel')}
          </Button>
        </>
      }
    />
  )
}

/**
 * Neither callback is called on the other's behalf: starting does not also report a close.
 */
interface BuildPluginDialogProps {
  onClose(): void
  onStart(): void
}

/**
 * The close button, dismissing the dialog and 'not now' all end in onClose. The check on open
 * keeps a report of opening from counting as a close.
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
