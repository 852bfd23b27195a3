/*
 * Shows a modal form that makes a local project out of a folder the person picks. The name and the
 * folder live in kept texts and not in the dialog's own state, so a cancelled dialog opens again
 * with both. `pick` fills in the folder and, where the person has not chosen a name, the name too.
 * `create` refuses to go on without a folder, then adds the project, gives it the written name,
 * clears the kept texts and closes.
 */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import { addLocalProject, holdsFolder, renameLocalProject } from '#renderer/foundation/projects/localProjects.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { pathBaseName, plainPath, shortPath } from '#renderer/foundation/state/list/folders.ts'
import { finishAll, useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import styles from './projects.module.css'

/** A new project from a folder of this computer. Whoever leaves finds the words again. */
export function CreateProjectDialog({ onClose }: { onClose(): void }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const name = useKeptText('new project name')
  const folder = useKeptText('new project folder')
  const [isPicking, setPicking] = useState(false)
  const [lacksFolder, setLacksFolder] = useState(false)
  // Serves twice: the dialog puts its first focus here, and `pick` reads the present name from it.
  const field = useRef<HTMLInputElement>(null)
  // The submit button stands among the dialog's actions, outside the form element, so only this id
  // ties the two together.
  const formId = useId()
  const problemId = useId()

  async function pick() {
    // A second press while the system's picker is open does nothing.
    if (isPicking) return
    setPicking(true)
    // A picker that fails counts as one that was cancelled, so `setPicking(false)` is still
    // reached and the button works again.
    const path = await api.pickFolder().catch(() => null)
    setPicking(false)
    if (!path) return
    setLacksFolder(false)
    // Read from the input, because `name.text` here is still that of the render in which the
    // picker was opened.
    const given = field.current?.value.trim()
    // The name follows the folder while it is empty or still equals the last folder's own name.
    // After `/w/site` and then `/w/quay`, "site" becomes "quay", but a typed "Autumn" stays.
    if (!given || given === pathBaseName(folder.text)) name.write(pathBaseName(path))
    folder.write(path)
  }

  function create(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    const path = folder.text.trim()
    // The dialog stays open here, with the problem shown below the picker button.
    if (!path) return setLacksFolder(true)
    // The project is looked up by its folder, since the folder may belong to one that was there
    // before and has another name.
    const made = addLocalProject(path, person).find((project) => holdsFolder(project, path))
    // A project that has the folder already keeps its name, unless the person has written another one.
    if (made && name.text.trim() !== pathBaseName(path)) renameLocalProject(made.id, name.text, person)
    // Only a finished creation drops the kept words; closing alone leaves them for the next time.
    finishAll([name, folder])
    onClose()
  }

  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || onClose()}
      title={translate('projects.local.create_title')}
      description={translate('projects.create.description')}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        <>
          <Button onClick={onClose}>{translate('action.cancel')}</Button>
          <Button variant="primary" type="submit" form={formId}>
            {translate('projects.create.submit')}
          </Button>
        </>
      }
    >
      <form id={formId} className={styles.form} onSubmit={create} noValidate>
        <TextField
          ref={field}
          label={translate('projects.create.name')}
          value={name.text}
          maxLength={80}
          autoComplete="off"
          onValueChange={name.write}
        />
        <div className={styles.pick}>
          <Button
            data-local-project-pick-folder=""
            aria-describedby={lacksFolder ? problemId : undefined}
            onClick={() => void pick()}
          >
            {translate('projects.local.choose_folder')}
          </Button>
          {folder.text && (
            <span className="cut" title={plainPath(folder.text)} data-local-project-folder="">
              <bdi dir="ltr">{shortPath(folder.text)}</bdi>
            </span>
          )}
        </div>
        {lacksFolder && (
          <p id={problemId} role="alert" className={styles.problem}>
            {translate('projects.local.folder_required')}
          </p>
        )}
      </form>
    </ModalDialog>
  )
}
