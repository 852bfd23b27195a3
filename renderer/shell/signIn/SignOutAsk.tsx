/*
 * Shows the question that `askAboutWords` in signOut.ts has put into its store. The function found
 * there serves as both the open flag and the reply: calling it settles the waiting promise and
 * empties the store, which closes the dialog. Dismissing the dialog answers null, and the person
 * stays signed in.
 */
import { type ReactNode, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { useWordsAsk } from './signOut.ts'

/** Asks somebody who signs out what becomes of the words that they haven't sent. */
export function SignOutAsk(): ReactNode {
  useLocale()
  const answer = useWordsAsk()
  // The focus starts on keeping, so a hasty Enter deletes nothing.
  const keep = useRef<HTMLButtonElement>(null)
  return (
    <ModalDialog
      open={answer !== null}
      onOpenChange={(open) => open || answer?.(null)}
      title={translate('signin.unsent.title')}
      description={translate('signin.unsent.body')}
      closeLabel={translate('action.cancel')}
      initialFocus={keep}
      actions={
        <>
          <Button variant="danger" data-words="delete" onClick={() => answer?.('delete')}>
            {translate('signin.unsent.delete')}
          </Button>
          <Button ref={keep} variant="primary" data-words="keep" onClick={() => answer?.('keep')}>
            {translate('signin.unsent.keep')}
          </Button>
        </>
      }
    />
  )
}
