/*
 * Shows a project's instructions and lets its owner change them without losing words on either
 * side. InstructionsEditor decides between reading and editing: there is an edit as soon as the
 * person has begun one or unsaved words were kept from before. Each edit carries the version it
 * began from, and Editor sends that version along when saving. If the project has moved on, the
 * save is refused, the newer words are shown, and the edit continues from them, so that a second
 * save is a knowing one.
 */
import { type ReactNode, useState } from 'react'
import { asAccount } from '#renderer/foundation/cloud/call.ts'
import {
  PROJECT_INSTRUCTIONS_MAX,
  type ProjectDetail,
  saveProjectInstructions,
} from '#renderer/foundation/cloud/projects.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import styles from '#renderer/places/project/project.module.css'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'

interface InstructionsEditorProps {
  detail: ProjectDetail
  person: string
  onDetail(change: (detail: ProjectDetail) => ProjectDetail): void
}

/**
 * Serves both views, the edit button and the editor. It is made outside the components because a
 * new ref in each render would be detached and attached again by React each time.
 */
const handsFocus = handsFocusWithin('[data-project-instructions]')

interface Edit {
  text: string
  /** The version of the project that it began from: what was saved later must not be lost unseen. */
  since: string | null
}

/** How the agent should work in this project. Words that aren't saved yet are there again whenever the person comes back. */
export function InstructionsEditor({ detail, person, onDetail }: InstructionsEditorProps): ReactNode {
  const { id, instructions, updatedAt } = detail.project
  // The key holds the project's id, so that drafts of different projects don't mix.
  const kept = useKeptText(`project instructions ${id}`)
  // Kept beside the words: without it, words that return after a break would seem to begin from
  // the version just loaded and could overwrite it unseen.
  const keptSince = useKeptText(`project instructions ${id} since`)
  const [typed, setTyped] = useState<Edit | null>(null)
  const isOwner = detail.role === 'owner'
  // What was typed in this visit goes first, then what was kept. With kept words from 09:00 and a
  // project now at 10:00, `since` is 09:00, and the save will be refused once. The project's own
  // stamp serves if none was kept.
  const edit = typed ?? (kept.text ? { text: kept.text, since: keptSince.text || updatedAt } : null)
  // Kept words of somebody who isn't an owner don't open the editor.
  if (isOwner && edit) {
    const { text, since } = edit
    // Text equal to the saved instructions is kept as nothing, so it doesn't reopen the editor on
    // the next visit. The editor stays open now, because `typed` is still set.
    function write(text: string) {
      setTyped({ text, since })
      kept.write(text === instructions ? '' : text)
      if (keptSince.text !== since) keptSince.write(since ?? '')
    }
    // Keeps the person's text and moves only its starting point. The kept stamp has to move too,
    // or leaving and coming back would bring the same conflict again.
    function goOnFrom({ project }: ProjectDetail) {
      setTyped({ text, since: project.updatedAt })
      keptSince.write(project.updatedAt ?? '')
    }
    // Serves both Cancel and a successful save. The state and the kept words must both go, since
    // either one alone would open the editor again.
    function end() {
      setTyped(null)
      // Another window may hold others.
      kept.finish(text)
    }
    return (
      <div data-project-instructions="">
        <Editor {...{ detail, person, onDetail, edit, write, goOnFrom, end }} takesFocus={typed !== null} />
      </div>
    )
  }
  // An empty text reads differently to an owner, who can add one, than to a member, who can't.
  const none = isOwner ? 'projects.instructions.empty' : 'projects.instructions.none'
  return (
    <div className={styles.body} data-project-instructions="">
      <p dir={instructions && 'auto'} className={instructions ? styles.words : styles.quiet}>
        {instructions || translate(none)}
      </p>
      {isOwner && (
        <Button
          ref={handsFocus}
          variant="ghost"
          data-size="compact"
          className={styles.flush}
          onClick={() => setTyped({ text: instructions, since: updatedAt })}
        >
          {translate(instructions ? 'projects.instructions.edit' : 'projects.instructions.add')}
        </Button>
      )}
    </div>
  )
}

interface EditorProps extends InstructionsEditorProps {
  edit: Edit
  /** The person has just asked for it; kept words wait quietly. */
  takesFocus: boolean
  write(text: string): void
  /** The person has been shown this version. */
  goOnFrom(detail: ProjectDetail): void
  end(): void
}

function Editor({ detail, person, onDetail, edit, takesFocus, write, goOnFrom, end }: EditorProps) {
  const { text, since } = edit
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const [isSaving, setSaving] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  /** What somebody else has saved meanwhile. */
  const [newer, setNewer] = useState<string | null>(null)

  async function save() {
    // A second call while the first is under way would send the same version twice, and the later
    // one would meet the earlier one's change.
    if (isSaving) return
    setSaving(true)
    // The loaded project may be newer than the edit, so its stamp is replaced by that of the edit.
    // Sending the loaded one would pass the platform's check and erase words the person hasn't
    // seen.
    const begun = { project: { ...detail.project, updatedAt: since } }
    const saved = await saveProjectInstructions(asAccount(api, person), begun, text)
    setSaving(false)
    if (saved.kind === 'saved') {
      // Only the project is exchanged, in the detail as it is by then; notes and the rest that
      // changed during the save stay.
      onDetail((now) => ({ ...now, project: saved.project }))
      toasts.add({ title: translate('projects.instructions.saved') })
      return end()
    }
    // The reason may be missing, and the trimming removes the space it would leave at the end.
    const reason = saved.refusal.message ?? ''
    setProblem(translate('projects.instructions.not_saved', { reason }).trim())
    // After other failures the text and its version stay as they were, so Save can simply be
    // pressed again.
    if (saved.kind !== 'changed') return
    setNewer(saved.latest.project.instructions)
    // The next save now carries this version: after a conflict between 09:00 and 10:00 it sends
    // 10:00.
    goOnFrom(saved.latest)
    onDetail(() => saved.latest)
  }

  return (
    <div ref={handsFocus} className={styles.body}>
      <TextArea
        autoFocus={takesFocus}
        label={translate('projects.instructions')}
        labelHidden
        dir="auto"
        rows={4}
        maxRows={14}
        maxLength={PROJECT_INSTRUCTIONS_MAX}
        value={text}
        readOnly={isSaving}
        onValueChange={write}
      />
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      {newer && (
        <p dir="auto" className={styles.newer}>
          {newer}
        </p>
      )}
      <div className={styles.acts}>
        <Button variant="ghost" data-size="compact" disabled={isSaving} onClick={end}>
          {translate('action.cancel')}
        </Button>
        <Button variant="primary" data-size="compact" loading={isSaving} onClick={() => void save()}>
          {translate('projects.instructions.save')}
        </Button>
      </div>
    </div>
  )
}
