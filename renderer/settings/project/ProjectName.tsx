/*
 * Shows a project's name as the page title and turns it into a form for renaming. One value, text,
 * decides which: null shows the title, and a string shows the form. It comes from what was typed
 * here or else from a kept draft, so write updates both and end clears both. Saving renames a
 * local project directly and asks the cloud for one of an account; a refusal there leaves the form
 * open with its words.
 */
import { type FormEvent, type KeyboardEvent, type ReactNode, useState } from 'react'
import { asAccount } from '#renderer/foundation/cloud/call.ts'
import { updateProject } from '#renderer/foundation/cloud/projects.ts'
import { refreshAccountProjects } from '#renderer/foundation/projects/accountProjects.ts'
import { renameLocalProject } from '#renderer/foundation/projects/localProjects.ts'
import { plainPath } from '#renderer/foundation/state/list/folders.ts'
import { isImeComposing } from '#renderer/foundation/state/useConversation.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Input } from '#renderer/kit/field/Input.tsx'
import { PencilIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import type { SettingsProject } from '#renderer/settings/window/projects.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { SettingsPageHeader } from '#renderer/shell/pieces/settings/pageParts.tsx'
import styles from './project.module.css'

/**
 * Made once for the module, so the form gets the same ref on each render. A new function every
 * time would make React detach and attach it again.
 */
const handsFocusToTitle = handsFocusWithin('[data-project-settings]')

/** Its title, in which it gets another name. One that isn't saved yet is still there when the person comes back. */
export function ProjectName({ project: { id, name, kind, isOwn } }: { project: SettingsProject }): ReactNode {
  const { api, host } = useSettingsWindow()
  const toasts = useToastManager()
  const person = host.account.person?.id
  const [isSaving, setSaving] = useState(false)
  const kept = useKeptText(`project name ${id}`)
  // Null means nobody is typing here, while '' is a field that was emptied and must stay open.
  const [typed, setTyped] = useState<string | null>(null)
  // An empty kept text means there is no draft, so || turns it into null and the title shows.
  const text = typed ?? (kept.text || null)

  function write(next: string) {
    // The typed words are held even when they equal the name, which keeps the form open. The draft
    // is then dropped, as there is nothing to come back to.
    setTyped(next)
    kept.write(next === name ? '' : next)
  }
  /** What was written since these words stays, also in another window. */
  function end(words: string) {
    setTyped((now) => (now === words ? null : now))
    kept.finish(words)
  }
  async function save(event: FormEvent) {
    event.preventDefault()
    if (text === null) return
    const next = text.trim()
    // Without a signed-in person the rename is local too, whatever the kind.
    if (kind === 'local' || !person) renameLocalProject(id, next, person)
    else if (next && next !== name) {
      // A second submit while the first is under way would send the rename twice.
      if (isSaving) return
      setSaving(true)
      const saved = await updateProject(asAccount(api, person), id, { name: next })
      setSaving(false)
      // Returns before end, so the refused words stay in the field and can be sent again.
      if (!saved.ok) return void toasts.add({ title: saved.refusal.message ?? translate('settings.not_saved') })
      // Not waited for: the form closes while the list of projects is still being read again.
      void refreshAccountProjects(api, person)
    }
    // Takes the words as typed, not the trimmed ones. With " Site " in the field, end("Site")
    // would not match what typed holds, and the form would stay open.
    end(text)
  }
  function hearKey(event: KeyboardEvent) {
    // While an input method is composing, Escape belongs to it and must not throw away the name.
    if (text === null || event.key !== 'Escape' || isImeComposing(event)) return
    event.preventDefault()
    // Otherwise handlers further out would hear the same Escape and could act on it as well.
    event.stopPropagation()
    end(text)
  }

  if (text === null) {
    return (
      <SettingsPageHeader
        title={<bdi>{plainPath(name)}</bdi>}
        titleAction={
          isOwn && (
            <IconButton
              label={translate('settings.project.rename')}
              icon={<PencilIcon />}
              onClick={() => setTyped(name)}
            />
          )
        }
      />
    )
  }
  return (
    <form ref={handsFocusToTitle} className={styles.rename} onSubmit={(event) => void save(event)}>
      <Input
        // Words that were kept, or that another window has, wait quietly.
        autoFocus={typed !== null}
        className={fields.box}
        aria-label={translate('settings.project.rename')}
        value={text}
        maxLength={80}
        autoComplete="off"
        onValueChange={write}
        onKeyDown={hearKey}
      />
      <Button variant="primary" type="submit" loading={isSaving} disabled={!text.trim()}>
        {translate('projects.instructions.save')}
      </Button>
      <Button onClick={() => end(text)}>{translate('action.cancel')}</Button>
    </form>
  )
}
