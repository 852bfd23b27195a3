/*
 * Asks before a branch is switched or a file's changes are discarded. The question in the shared
 * git work is the dialog's whole state: it is open while there is one, and closing sets it to
 * null. Confirming hands over that same question, so the action gets exactly the branch or file
 * that was named.
 */
import { type ReactNode, useRef } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import type { GitActions } from './useGitActions.ts'
import { changeGitWork, type GitQuestion, useGitWork } from './work.ts'

function textsOf(question: GitQuestion) {
  if (question.kind === 'switch') {
    const { branch, count } = question
    return {
      title: translate('review.git.switch.title', { branch }),
      description: translate('review.git.switch.body', { branch, count: formatNumber(count) }),
      confirm: translate('review.git.switch.confirm'),
    }
  }
  // Only a question about discarding is left here. A staged file gets a body text of its own.
  const { path, staged } = question
  return {
    title: translate('review.git.discard.title', { name: fileBaseName(path) }),
    description: translate(staged ? 'review.git.discard.body_staged' : 'review.git.discard.body', { path }),
    confirm: translate('review.git.discard.confirm'),
  }
}

export function GitQuestionDialog({ actions }: { actions: GitActions }): ReactNode {
  const question = useGitWork(({ question }) => question)
  // Focus starts on Cancel, so that pressing Enter at once changes nothing.
  const cancel = useRef<HTMLButtonElement>(null)
  if (!question) return null
  const { title, description, confirm } = textsOf(question)
  // Cancel and the dialog's own closing both end here, and neither starts an action.
  const close = () => changeGitWork({ question: null })
  return (
    <ModalDialog
      open
      onOpenChange={(open) => !open && close()}
      title={title}
      description={description}
      closeLabel={translate('action.close')}
      initialFocus={cancel}
      actions={
        <>
          <Button ref={cancel} onClick={close}>
            {translate('action.cancel')}
          </Button>
          <Button
            variant={question.kind === 'discard' ? 'danger' : 'primary'}
            onClick={() => void actions.confirm(question)}
          >
            {confirm}
          </Button>
        </>
      }
    />
  )
}
