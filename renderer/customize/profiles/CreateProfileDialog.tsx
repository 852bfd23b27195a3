/*
 * Shows a form for a new agent profile, or a copy of one, and writes it into the open folder. The
 * four texts live in kept storage and not in plain component state, so they outlast a closed
 * dialog; creating the profile or pressing Cancel ends them. Submitting checks the id, waits for
 * the write, then either closes and tells the parent or stays open with the problem.
 */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { type AgentProfileCreation, createAgentProfile } from '#renderer/foundation/profiles/client.ts'
import type { AgentProfileDraft } from '#renderer/foundation/profiles/draft.ts'
import { AGENT_PROFILE_ID_PATTERN } from '#renderer/foundation/profiles/profiles.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { finishAll, useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import styles from './profiles.module.css'
import type { FolderTrust } from './useFolderTrust.ts'

interface CreateProfileDialogProps {
  /** What the form begins with. */
  draft: AgentProfileDraft
  /**
   * Changes the title only. What a copy begins with comes from the draft.
   */
  isCopy: boolean
  /** Ids that there are, in small letters. */
  taken: ReadonlySet<string>
  /**
   * Gives the folder to write to and whether it is trusted. Without trust the form can be filled
   * in but not submitted.
   */
  trust: FolderTrust
  onClose(): void
  onCreated(): void
}

/** Writes a profile into the folder. What is begun is kept until it is created or given up. */
export function CreateProfileDialog(props: CreateProfileDialogProps): ReactNode {
  const { draft, isCopy, taken, trust, onClose, onCreated } = props
  const { folder, isTrusted } = trust
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const isHere = useIsHere()
  const [isBusy, setBusy] = useState(false)
  // Keeps the id along with the reason, so that "taken" applies to that id alone. Typing another
  // one clears the message, and typing the refused one again brings it back without a new request.
  const [problem, setProblem] = useState<{ id: string; why: AgentProfileCreation } | null>(null)
  // Marks which form the kept texts belong to. Encoding the pair as JSON keeps folder and id apart
  // whatever characters they contain, so drafts for another folder or another starting id don't
  // share their text.
  const place = `profile ${JSON.stringify([folder, draft.id])}`
  // Each field has its own key under the same place. These are hooks, so they have to run in the
  // same order on every render.
  const texts = {
    id: useKeptText(`${place} id`, draft.id),
    name: useKeptText(`${place} name`, draft.name),
    description: useKeptText(`${place} description`, draft.description),
    instructions: useKeptText(`${place} instructions`, draft.instructions),
  }
  // Ties the submit button to the form, since the dialog renders its actions outside the form
  // element.
  const form = useId()
  const first = useRef<HTMLInputElement>(null)
  const id = texts.id.text.trim()
  // Two sources: the ids known beforehand, compared in small letters, and a refusal from the last
  // attempt. With "reviewer" in the set, typing " Reviewer " is trimmed and lowered and counts as
  // taken.
  const isTaken = taken.has(id.toLowerCase()) || (problem?.why === 'taken' && problem.id === id)
  const canCreate = isTrusted && !isTaken && AGENT_PROFILE_ID_PATTERN.test(id)

  async function submit(event: FormEvent) {
    event.preventDefault()
    // Repeats the button's condition for the submit event itself, stops a second write while one
    // is running, and narrows folder to a string for the call below.
    if (!canCreate || folder === null || isBusy) return
    setBusy(true)
    setProblem(null)
    const name = texts.name.text.trim()
    const given = { description: texts.description.text, instructions: texts.instructions.text }
    // The order of the spreads matters: the draft comes first, so the typed values win and any
    // other fields of the draft go along unchanged. Id and name are trimmed; description and
    // instructions are sent as typed.
    const why = await createAgentProfile(api, folder, { ...draft, ...given, id, name })
    if (why === 'created') {
      // Stands before the isHere check on purpose of order: the profile exists now, so its kept
      // texts must end and the toast must appear even if the dialog is gone. Otherwise the
      // finished text would still be there the next time the form opens.
      finishAll(Object.values(texts))
      toasts.add({ title: translateLive('customize.profiles.created', { name: name || id }) })
    }
    // From here on only the dialog's own state and its callbacks are touched, which makes sense
    // only while it is still on the page.
    if (!isHere()) return
    setBusy(false)
    if (why !== 'created') return setProblem({ id, why })
    onClose()
    onCreated()
  }
  // Gives up what was typed. Closing the dialog in another way calls onClose alone and keeps the
  // texts for next time; during a write, that way does nothing and this button is disabled.
  function cancel() {
    finishAll(Object.values(texts))
    onClose()
  }

  return (
    <ModalDialog
      open
      wide
      onOpenChange={(open) => open || isBusy || onClose()}
      initialFocus={first}
      title={translate(isCopy ? 'customize.profiles.duplicate_title' : 'customize.profiles.create_title')}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button disabled={isBusy} onClick={cancel}>
            {translate('action.cancel')}
          </Button>
          <Button
            variant="primary"
            type="submit"
            form={form}
            loading={isBusy}
            disabled={!canCreate}
            data-profile-create-submit=""
          >
            {translate('customize.profiles.create_save')}
          </Button>
        </>
      }
    >
      <form id={form} className={styles.form} onSubmit={(event) => void submit(event)}>
        {!isTrusted && (
          <Notice tone="warning" announce={false}>
            {translate('customize.profiles.needs_trusted_workspace')}
          </Notice>
        )}
        <TextField
          ref={first}
          mono
          required
          spellCheck={false}
          autoComplete="off"
          maxLength={64}
          label={translate('customize.profiles.field.id')}
          description={translate('customize.profiles.field.id_hint')}
          error={isTaken && translate('customize.profiles.id_taken')}
          value={texts.id.text}
          onValueChange={texts.id.write}
          data-profile-field-id=""
        />
        <TextField
          maxLength={80}
          label={translate('customize.profiles.field.name')}
          value={texts.name.text}
          onValueChange={texts.name.write}
          data-profile-field-name=""
        />
        <TextField
          maxLength={280}
          label={translate('customize.profiles.field.description')}
          value={texts.description.text}
          onValueChange={texts.description.write}
          data-profile-field-description=""
        />
        <TextArea
          rows={7}
          maxLength={16_000}
          label={translate('customize.profiles.field.instructions')}
          value={texts.instructions.text}
          onValueChange={texts.instructions.write}
          data-profile-field-instructions=""
        />
        {problem?.why === 'failed' && <Notice tone="error">{translate('customize.profiles.create_failed')}</Notice>}
      </form>
    </ModalDialog>
  )
}
