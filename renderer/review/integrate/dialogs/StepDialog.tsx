/** Asks before a step is done, and tells how it went if it didn't go well. */
import type { ReactNode, RefObject } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Outcome } from '#renderer/review/integrate/Outcome.tsx'
import type { Steps } from '#renderer/review/integrate/useSteps.ts'
import styles from './dialogs.module.css'

export interface StepDialogProps {
  steps: Steps
  title: string
  description: string
  /** What the button says that does it. */
  label: string
  /**
   * Affects the confirm button alone. Cancel depends only on whether a step is running.
   */
  isReady: boolean
  onConfirm(): void
  /**
   * For dialogs with a field to type in; PushDialog and others leave it out.
   */
  initialFocus?: RefObject<HTMLElement | null>
  children?: ReactNode
}

/**
 * The frame that the step dialogs share. It starts nothing itself: onConfirm does, and steps then
 * tells through isBusy and outcome what to show. Only an outcome of tone problem appears here,
 * below the fields, so the person can change something and try again.
 */
export function StepDialog(props: StepDialogProps): ReactNode {
  const { steps, title, description, label, isReady, onConfirm, initialFocus, children } = props
  // While a step runs the dialog can't be dismissed: a request to close is ignored and Cancel is
  // disabled. With neither children nor a problem the form element is left out, so no empty box is
  // drawn.
  const { isBusy, outcome, close } = steps
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || isBusy || close()}
      title={title}
      description={description}
      closeLabel={translate('action.close')}
      initialFocus={initialFocus}
      actions={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={close}>
            {translate('action.cancel')}
          </Button>
          <Button
            variant="primary"
            loading={isBusy}
            disabled={!isReady}
            focusableWhenDisabled
            data-integrate-confirm=""
            onClick={onConfirm}
          >
            {label}
          </Button>
        </>
      }
    >
      {(children || outcome?.tone === 'problem') && (
        <div className={styles.form}>
          {children}
          {outcome?.tone === 'problem' && <Outcome steps={steps} outcome={outcome} />}
        </div>
      )}
    </ModalDialog>
  )
}
