import { type ReactNode, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'

interface RemovalDialogProps {
  /** For whoever keeps it, so that the focus is back where it came from before anything goes. */
  open?: boolean
  title: string
  /** What goes along, and what stays. */
  line?: string
  /** In place of "Remove". */
  label?: string
  /** It is being removed, and the dialog waits for that. */
  busy?: boolean
  onClose(): void
  onRemove(): void
  children?: ReactNode
}

/** Asks whether something is to go. Enter alone leaves it where it is. */
export function RemovalDialog(props: RemovalDialogProps): ReactNode {
  const { open = true, title, line, label = translate('plugins.remove_button'), busy = false } = props
  const { onClose, onRemove, children } = props
  const cancel = useRef<HTMLButtonElement>(null)
  return (
    <ModalDialog
      open={open}
      onOpenChange={(isOpen) => isOpen || busy || onClose()}
      initialFocus={cancel}
      title={title}
      description={line}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button ref={cancel} disabled={busy} onClick={onClose}>
            {translate('action.cancel')}
          </Button>
          <Button variant="danger" loading={busy} onClick={onRemove}>
            {label}
          </Button>
        </>
      }
    >
      {children}
    </ModalDialog>
  )
}
