/** Takes the conversation back to a message: a copy goes on from there, and the files return if the person wants it. */
import { type ReactNode, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import styles from './dialog.module.css'
import { RewindDialogBody } from './RewindDialogBody.tsx'
import { type RewindMode, useRewind } from './useRewind.ts'

/**
 * Before the rewind the words go by the chosen mode, afterwards by what came of it: 'restored' if
 * files went back, 'copied' if there is only the new conversation to open.
 */
const words: Record<RewindMode | 'restored' | 'copied', Record<'title' | 'description' | 'primary', TextKey>> = {
  restored: { title: 'rewind.done', description: 'rewind.continue', primary: 'rewind.open' },
  copied: { title: 'rewind.open', description: 'rewind.continue', primary: 'rewind.open' },
  conversation: {
    title: 'rewind.conversation_confirm',
    description: 'rewind.conversation_detail',
    primary: 'rewind.conversation_confirm',
  },
  files: { title: 'actions.rewind', description: 'rewind.detail', primary: 'rewind.confirm' },
}

/**
 * Draws what useRewind holds and passes the person's choices back to it; it has no state of its
 * own but the ref for the focus.
 */
export function RewindDialog(props: { threadId: string; running: boolean }): ReactNode {
  useLocale()
  // The focus begins on the button that changes nothing, so an Enter pressed too early doesn't
  // confirm the rewind.
  const cancel = useRef<HTMLButtonElement>(null)
  const rewind = useRewind(props)
  const { asked, isOpen, busy, done, restored, canConfirm } = rewind
  // Must stay below the hooks, which have to run in the same order on each drawing. Whether the
  // dialog is open is told by isOpen and not by asked, so its content can outlast the closing.
  if (!asked) return null
  const { request, mode, preview } = asked
  // With done unset and mode 'files' this picks words.files. Once done is set the mode no longer
  // matters: one restored path gives 'restored', an empty list gives 'copied'.
  const { title, description, primary } = words[!done ? mode : restored.length > 0 ? 'restored' : 'copied']

  // The primary button has two jobs. Until done it confirms and needs canConfirm; after that it
  // opens the copy, whatever canConfirm says. While busy, the cancel button and the choice of mode
  // are disabled too, so the mode can't change under a rewind that has begun.
  return (
    <ModalDialog
      open={isOpen}
      onOpenChange={(open) => open || rewind.close()}
      title={translate(title)}
      description={translate(description)}
      closeLabel={translate('action.close')}
      initialFocus={cancel}
      actions={
        <>
          <Button ref={cancel} variant="ghost" disabled={busy} onClick={rewind.close}>
            {translate(done ? 'action.close' : 'action.cancel')}
          </Button>
          <Button
            variant="primary"
            data-rewind-confirm=""
            loading={busy}
            disabled={!done && !canConfirm}
            onClick={done ? rewind.openCopy : rewind.confirm}
          >
            {translate(primary)}
          </Button>
        </>
      }
    >
      <div className={styles.rewind}>
        <blockquote dir="auto">{request.text.trim() || translate('rewind.attachment')}</blockquote>
        {!done && (
          <SegmentedControl<RewindMode>
            aria-label={translate('actions.rewind')}
            data-rewind-modes=""
            className={styles.modes}
            value={mode}
            disabled={busy}
            onValueChange={rewind.choose}
            options={[
              { value: 'files', label: translate('rewind.mode_files_short'), marks: { 'data-rewind-mode': 'files' } },
              {
                value: 'conversation',
                label: translate('rewind.mode_conversation_short'),
                marks: { 'data-rewind-mode': 'conversation' },
              },
            ]}
          />
        )}
        <RewindDialogBody rewind={rewind} mode={mode} preview={preview} />
        {props.running && !done && <p>{translate('actions.still_working')}</p>}
      </div>
    </ModalDialog>
  )
}
