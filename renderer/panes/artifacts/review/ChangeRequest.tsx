/*
 * Takes what the person wants changed in an artifact and says it to the conversation as one
 * message. The words are kept under the artifact's scope and not in this component, so WordsForm
 * can find them again after a remount. A message first goes out with 'confirm'. If the answer asks
 * back, the text waits and a question replaces the buttons of the form; agreeing sends the same
 * text with 'replace'. Writing on or cancelling drops the waiting text and brings the buttons
 * back.
 */
import { type ReactNode, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import styles from '#renderer/panes/artifacts/artifacts.module.css'
import type { ArtifactItem } from '#renderer/panes/artifacts/model/artifacts.ts'
import { keepBegunWords, useArtifactScope } from './comments.ts'
import { changeRequestMessage } from './messages.ts'
import type { Meeting, Saying } from './useSaying.ts'
import { WordsForm } from './WordsForm.tsx'

interface ChangeRequestProps {
  artifact: ArtifactItem
  saying: Saying
  /** Given where it is there only because words were begun in it. */
  onTake?: (() => void) | undefined
  onClose(): void
}

/**
 * The key of these words within the scope. WordsForm writes under it and send clears it, so both
 * must use the same one.
 */
export const CHANGE_REQUEST = 'request'

export function ChangeRequest({ artifact, saying, onTake, onClose }: ChangeRequestProps): ReactNode {
  const scope = useArtifactScope(artifact)
  const [busy, setBusy] = useState(false)
  /** What would take the place of the draft. */
  const [waiting, setWaiting] = useState<string | null>(null)
  const [problem, setProblem] = useState<string | null>(null)

  // Runs for the first attempt and again for the confirmed one; only `meeting` differs. The
  // message is built anew from the plain text both times.
  async function send(text: string, meeting: Meeting) {
    setBusy(true)
    setProblem(null)
    const said = await saying.say(changeRequestMessage(artifact, text), meeting)
    setBusy(false)
    if (said.ok) {
      // Only a message that was taken clears the words. After a failure they are still in the
      // field and can be sent again.
      keepBegunWords(scope, CHANGE_REQUEST, null)
      return onClose()
    }
    // Only an answer that asks leads to the question. Any other failure sets null, which also
    // takes away a question left from the attempt before.
    setWaiting('asks' in said ? text : null)
    setProblem(said.message)
  }
  return (
    <div className={styles.ask}>
      <WordsForm
        {...{ scope, onTake }}
        about={CHANGE_REQUEST}
        label={translate('artifacts.request_changes')}
        placeholder={translate('artifacts.request_changes_placeholder')}
        done={translate('artifacts.send_to_session')}
        busy={busy}
        onDone={(text) => void send(text, 'confirm')}
        onChange={() => setWaiting(null)}
        onClose={onClose}
      >
        {waiting !== null && (
          <div role="alert" className={styles.question} data-artifact-confirm-overwrite="">
            <strong>{translate('artifacts.overwrite_draft_title')}</strong>
            <p>{translate('artifacts.overwrite_draft_body')}</p>
            <footer>
              <Button
                variant="ghost"
                data-size="compact"
                data-artifact-confirm-cancel=""
                onClick={() => setWaiting(null)}
              >
                {translate('action.cancel')}
              </Button>
              <Button
                data-size="compact"
                loading={busy}
                data-artifact-confirm-replace=""
                onClick={() => void send(waiting, 'replace')}
              >
                {translate('artifacts.replace_draft')}
              </Button>
            </footer>
          </div>
        )}
      </WordsForm>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
    </div>
  )
}
