import { type ReactElement, type ReactNode, useId } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './dialog.module.css'
import {
  Dialog,
  DialogBackdrop,
  DialogClose,
  DialogContent,
  type DialogContentProps,
  DialogDescription,
  DialogTitle,
  DialogTrigger,
} from './dialogParts.tsx'
import { DialogScrollBody, scrollDialogBody } from './DialogScrollBody.tsx'

interface TitledDialogProps {
  /** A dialog in the middle, or a sheet at the side for what one reads. */
  variant: 'dialog' | 'sheet'
  /** For a list that one looks through; "columns" for a form with two of them. */
  wide?: boolean | 'columns' | undefined
  title: ReactNode
  description?: ReactNode
  /** Before the title: the button that goes back, in a dialog of several steps. */
  lead?: ReactNode
  closeLabel: string
  trigger?: ReactElement
  open?: boolean
  onOpenChange?(open: boolean): void
  /** When it has arrived, or left. */
  onOpenChangeComplete?(open: boolean): void
  /** The buttons, the one that goes on last. */
  actions?: ReactNode
  children?: ReactNode
  /** Without it the dialog itself has the focus, and its keys scroll. */
  initialFocus?: DialogContentProps['initialFocus']
  /** Where the focus goes afterwards, when what had it before may be gone by then. */
  finalFocus?: DialogContentProps['finalFocus']
}

export function TitledDialog({
  variant,
  wide = false,
  title,
  description,
  lead,
  closeLabel,
  trigger,
  actions,
  children,
  initialFocus = 'content',
  finalFocus,
  ...options
}: TitledDialogProps) {
  const titleId = useId()
  return (
    <Dialog {...options}>
      {trigger && <DialogTrigger render={trigger} />}
      <DialogBackdrop className={styles.backdrop} />
      <DialogContent
        className={joinClasses(classes.overlay, styles.dialog)}
        data-variant={variant}
        data-wide={wide ? (wide === true ? '' : wide) : undefined}
        initialFocus={initialFocus}
        finalFocus={finalFocus}
        onKeyDown={scrollDialogBody}
      >
        <div className={styles.header} data-lead={lead ? '' : undefined}>
          {lead}
          <DialogTitle id={titleId} className={styles.title}>
            {title}
          </DialogTitle>
          {description && <DialogDescription className={styles.description}>{description}</DialogDescription>}
          <DialogClose render={<IconButton label={closeLabel} icon={<CloseIcon size={16} />} />} />
        </div>
        {children && <DialogScrollBody labelledBy={titleId}>{children}</DialogScrollBody>}
        {actions && <div className={styles.actions}>{actions}</div>}
      </DialogContent>
    </Dialog>
  )
}

type VariantProps = Omit<TitledDialogProps, 'variant'>

export const ModalDialog = (props: VariantProps) => <TitledDialog variant="dialog" {...props} />

export const SheetDialog = (props: VariantProps) => <TitledDialog variant="sheet" {...props} />
