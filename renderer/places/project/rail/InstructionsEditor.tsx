import { type ReactNode, useState } from 'react'
import { asPerson } from '#renderer/foundation/cloud/call.ts'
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

const handsFocus = handsFocusWithin('[data-project-instructions]')

/** How the agent should work in this project. Words that aren't saved yet are there again whenever the person comes back. */
export function InstructionsEditor({ detail, person, onDetail }: InstructionsEditorProps): ReactNode {
  const { id, instructions } = detail.project
  const kept = useKeptText(`project instructions ${id}`)
  const [typed, setTyped] = useState<string | null>(null)
  const isOwner = detail.role === 'owner'
  const text = typed ?? (kept.text || null)
  if (isOwner && text !== null) {
    function write(next: string) {
      setTyped(next)
      kept.write(next === instructions ? '' : next)
    }
    function end() {
      setTyped(null)
      // Another window may hold others.
      kept.finish(text!)
    }
    return (
      <div data-project-instructions="">
        <Editor {...{ detail, person, onDetail, text, write, end }} />
      </div>
    )
  }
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
          onClick={() => setTyped(instructions)}
        >
          {translate(instructions ? 'projects.instructions.edit' : 'projects.instructions.add')}
        </Button>
      )}
    </div>
  )
}

interface EditorProps extends InstructionsEditorProps {
  text: string
  write(text: string): void
  end(): void
}

function Editor({ detail, person, onDetail, text, write, end }: EditorProps) {
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const [isSaving, setSaving] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  /** What somebody else has saved meanwhile. */
  const [newer, setNewer] = useState<string | null>(null)

  async function save() {
    if (isSaving) return
    setSaving(true)
    const saved = await saveProjectInstructions(api, detail, text, asPerson(person))
    setSaving(false)
    if (saved.kind === 'saved') {
      onDetail((now) => ({ ...now, project: saved.project }))
      toasts.add({ title: translate('projects.instructions.saved') })
      return end()
    }
    const reason = saved.refusal.message ?? ''
    setProblem(translate('projects.instructions.not_saved', { reason }).trim())
    if (saved.kind !== 'changed') return
    setNewer(saved.latest.project.instructions)
    onDetail(() => saved.latest)
  }

  return (
    <div className={styles.body}>
      <TextArea
        ref={handsFocus}
        autoFocus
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
