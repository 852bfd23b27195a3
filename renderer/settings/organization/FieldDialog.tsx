import { type FormEvent, type ReactNode, useId, useRef } from 'react'
import type { PlatformRefusal } from '#renderer/foundation/cloud/call.ts'
import type { KeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextField, type TextFieldProps } from '#renderer/kit/field/TextField.tsx'
import styles from './organization.module.css'
import { orgRefusalText } from './words.ts'

interface FieldDialogProps {
  title: string
  line?: string
  field: Pick<TextFieldProps, 'label' | 'type' | 'mono'>
  text: KeptText
  submit: string
  isBusy: boolean
  refusal: PlatformRefusal | null
  /** With what was written, without blanks around it. */
  onSubmit(text: string): void
  onClose(): void
  /** Gives up what was written, and closes. */
  onCancel(): void
  /** What else is asked. */
  children?: ReactNode
}

/** Asks for one thing. Whoever leaves finds the words again; Cancel gives them up. */
export function FieldDialog(props: FieldDialogProps): ReactNode {
  const { title, line, field, text, submit, isBusy, refusal, onSubmit, onClose, onCancel, children } = props
  const input = useRef<HTMLInputElement>(null)
  const formId = useId()
  const written = text.text.trim()

  function send(event: FormEvent) {
    event.preventDefault()
    if (written && !isBusy) onSubmit(written)
  }
  return (
    <ModalDialog
      open
      title={title}
      description={line}
      closeLabel={translate('action.close')}
      initialFocus={input}
      onOpenChange={onClose}
      actions={
        <>
          <Button variant="ghost" onClick={onCancel}>
            {translate('action.cancel')}
          </Button>
          <Button variant="primary" type="submit" form={formId} disabled={!written} loading={isBusy}>
            {submit}
          </Button>
        </>
      }
    >
      <form id={formId} className={styles.form} onSubmit={send} noValidate>
        <TextField
          {...field}
          ref={input}
          value={text.text}
          error={refusal && orgRefusalText(refusal)}
          autoComplete="off"
          spellCheck={false}
          maxLength={254}
          onValueChange={text.write}
        />
        {children}
      </form>
    </ModalDialog>
  )
}
