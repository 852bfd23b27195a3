/*
 * Asks for a name, a goal and a context and creates a project from them. The three texts live in
 * kept stores instead of plain state, so closing the dialog or a refused request doesn't lose
 * them; they are finished only once the project exists. After that the project list is refreshed,
 * the dialog closes, and the new project is opened if the person is still waiting for it.
 */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import { asAccount, type PlatformRefusal } from '#renderer/foundation/cloud/call.ts'
import { createProject, PROJECT_NOTE_MAX } from '#renderer/foundation/cloud/projects.ts'
import { refreshAccountProjects } from '#renderer/foundation/projects/accountProjects.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { finishAll, useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { useSameRequest } from '#renderer/foundation/state/useSameRequest.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'
import styles from './projects.module.css'

/**
 * Status 0 is told as being offline, except with the code `invalid`, which counts as a refusal
 * like any other status. A refusal without a message fills the reason with an empty string, and
 * `trim` removes the space this can leave at the end.
 */
function refusalText({ status, code, message }: PlatformRefusal): string {
  if (status === 0 && code !== 'invalid') return translate('projects.create.offline')
  return translate('projects.create.refused', { reason: message ?? '' }).trim()
}

/** A new project of the account. Whoever leaves finds the words again. */
export function CreateAccountProjectDialog({ person, onClose }: { person: string; onClose(): void }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const waiting = useApp(({ waiting }) => waiting)
  const toasts = useToastManager()
  const name = useKeptText('new account project name')
  const goal = useKeptText('new account project goal')
  const context = useKeptText('new account project context')
  // Set only by trying to submit, so an untouched empty field shows no error.
  const [lacksName, setLacksName] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const [isCreating, setCreating] = useState(false)
  const request = useSameRequest('new account project')
  const field = useRef<HTMLInputElement>(null)
  // The submit button stands among the dialog's actions, outside the form element; this id ties
  // the two together.
  const formId = useId()

  async function create(event: FormEvent) {
    event.preventDefault()
    // Submitting can also come from the Enter key in a field, so the handler has to refuse a
    // second run itself.
    if (isCreating) return
    // A name of nothing but spaces counts as missing. The trimmed text is only for this test; the
    // name is sent as typed.
    if (!name.text.trim()) {
      setLacksName(true)
      field.current?.focus()
      return
    }
    const words = { name: name.text, goal: goal.text, context: context.text }
    // The key belongs to these words and goes along with the request. It is finished only after
    // success, so a failed attempt leaves the request open for the next try.
    const { key } = request.prepare(words, () => ({}))
    // Taken before the request, so that it can be asked afterwards whether the person is still
    // waiting here.
    const isWaiting = waiting()
    setCreating(true)
    setProblem(null)
    const made = await createProject(asAccount(api, person), words, key)
    setCreating(false)
    // The dialog stays open with all the words in it, so the person can change them or submit
    // again.
    if (!made.ok) return setProblem(refusalText(made.refusal))
    const { project, contextSaved } = made.value
    finishAll([name, goal, context])
    request.finish()
    // Not awaited: closing the dialog and opening the project don't depend on the new list.
    void refreshAccountProjects(api, person)
    // The project exists even if its context couldn't be stored, so this is a toast and not an
    // error in the form. Only an explicit false brings it up, not a missing value.
    if (contextSaved === false) toasts.add({ title: translate('projects.create.context_not_saved') })
    onClose()
    // Somebody who has moved on in the meantime isn't pulled into the new project.
    if (isWaiting()) openPlace({ kind: 'project', id: project.id })
  }

  // While the project is being created, neither dismissing the dialog nor the cancel button closes
  // it, so a refusal still has a place to appear.
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || isCreating || onClose()}
      title={translate('projects.create.title')}
      description={translate('projects.create.description')}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        <>
          <Button disabled={isCreating} onClick={onClose}>
            {translate('action.cancel')}
          </Button>
          <Button variant="primary" type="submit" form={formId} loading={isCreating}>
            {translate('projects.create.submit')}
          </Button>
        </>
      }
    >
      <form id={formId} className={styles.form} onSubmit={(event) => void create(event)} noValidate>
        <TextField
          ref={field}
          label={translate('projects.create.name')}
          error={lacksName && translate('projects.create.name_needed')}
          value={name.text}
          maxLength={80}
          autoComplete="off"
          onValueChange={(text) => {
            // Typing removes the error at once; the name is checked again at the next submit.
            setLacksName(false)
            name.write(text)
          }}
        />
        <TextArea
          label={translate('projects.create.goal')}
          rows={2}
          maxRows={4}
          maxLength={280}
          dir="auto"
          value={goal.text}
          onValueChange={goal.write}
        />
        <TextArea
          label={translate('projects.create.context')}
          description={translate('projects.create.context_hint')}
          rows={3}
          maxRows={8}
          maxLength={PROJECT_NOTE_MAX}
          dir="auto"
          value={context.text}
          onValueChange={context.write}
        />
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
      </form>
    </ModalDialog>
  )
}
