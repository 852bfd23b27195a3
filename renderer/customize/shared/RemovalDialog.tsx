import { type ReactNode, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'

interface RemovalDialogProps {
  title: string
  /** What goes along, and what stays. */
  line: string
  onClose(): void
  onRemove(): void
}

/** Asks whether something is to go. Enter alone leaves it where it is. */
export function RemovalDialog({ title, line, onClose, onRemove }: RemovalDialogProps): ReactNode {
  const cancel = useRef<HTMLButtonElement>(null)
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || onClose()}
      initialFocus={cancel}
      title={title}
      description={line}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button ref={cancel} onClick={onClose}>
            {translate('action.cancel')}
          </Button>
          <Button variant="danger" onClick={onRemove}>
            {translate('plugins.remove_button')}
          </Button>
        </>
      }
    />
  )
}
