import { type FormEvent, type KeyboardEvent, type ReactNode, useState } from 'react'
import { renameLocalProject } from '#renderer/foundation/projects/localProjects.ts'
import { plainPath } from '#renderer/foundation/state/list/folders.ts'
import { isImeComposing } from '#renderer/foundation/state/useConversation.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Input } from '#renderer/kit/field/Input.tsx'
import { PencilIcon } from '#renderer/kit/icons/icons.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import type { SettingsProject } from '#renderer/settings/window/projects.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { SettingsPageHeader } from '#renderer/shell/pieces/settings/pageParts.tsx'
import styles from './project.module.css'

const handsFocusToTitle = handsFocusWithin('[data-project-settings]')

/** Its title, in which it gets another name. One that isn't saved yet is still there when the person comes back. */
export function ProjectName({ project: { id, name } }: { project: SettingsProject }): ReactNode {
  const { host } = useSettingsWindow()
  const kept = useKeptText(`project name ${id}`)
  const [typed, setTyped] = useState<string | null>(null)
  const text = typed ?? (kept.text || null)

  function write(next: string) {
    setTyped(next)
    kept.write(next === name ? '' : next)
  }
  function end() {
    setTyped(null)
    kept.write('')
  }
  function save(event: FormEvent) {
    event.preventDefault()
    renameLocalProject(id, text ?? '', host.account.person?.id)
    end()
  }
  function hearKey(event: KeyboardEvent) {
    if (event.key !== 'Escape' || isImeComposing(event)) return
    event.preventDefault()
    event.stopPropagation()
    end()
  }

  if (text === null) {
    return (
      <SettingsPageHeader
        title={<bdi>{plainPath(name)}</bdi>}
        titleAction={
          <IconButton
            label={translate('settings.project.rename')}
            icon={<PencilIcon />}
            onClick={() => setTyped(name)}
          />
        }
      />
    )
  }
  return (
    <form ref={handsFocusToTitle} className={styles.rename} onSubmit={save}>
      <Input
        autoFocus
        className={fields.box}
        aria-label={translate('settings.project.rename')}
        value={text}
        maxLength={80}
        autoComplete="off"
        onValueChange={write}
        onKeyDown={hearKey}
      />
      <Button variant="primary" type="submit" disabled={!text.trim()}>
        {translate('projects.instructions.save')}
      </Button>
      <Button onClick={end}>{translate('action.cancel')}</Button>
    </form>
  )
}
