/*
 * Takes the path of a new file or folder, creates it and tells the tree. Submitting goes through a
 * fixed order: check the path, create the entry, report it to the tree, refresh the changes, open
 * it if it is a file. If the check or the creation fails, the rest is left out, a message appears
 * and the typed text stays for another try.
 */
import { type FormEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { useApp, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { Input, InputGroup } from '#renderer/kit/field/Input.tsx'
import type { EditorPlace } from '#renderer/panes/editor/place.ts'
import styles from '#renderer/panes/files/files.module.css'
import { openFileInEditor } from '#renderer/shell/stores/workPane.ts'
import type { FileTree, TreeState } from './fileTree.ts'
import { createWorkspaceEntry, validateNewEntryPath } from './newEntry.ts'

interface NewEntryFormProps {
  tree: FileTree
  place: EditorPlace
  scope: string
  making: NonNullable<TreeState['making']>
}

/** Stands above the tree in which the new thing will be. */
export function NewEntryForm({ tree, place, scope, making: { kind, folder } }: NewEntryFormProps): ReactNode {
  const refreshChanges = useApp(({ refreshChanges }) => refreshChanges)
  const openPane = useOpenPane()
  const [text, setText] = useState('')
  // Keeps the key, not the words; it is translated while rendering.
  const [error, setError] = useState<TextKey | null>(null)
  const [isBusy, setBusy] = useState(false)
  const errorId = useId()
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    // Waits for the next frame to take the focus. If the form is gone before that, the cleanup
    // calls it off.
    const frame = requestAnimationFrame(() => field.current?.focus())
    return () => cancelAnimationFrame(frame)
  }, [])

  async function create(event: FormEvent) {
    event.preventDefault()
    // Enter can submit again while the first request is under way, which would ask for the same
    // entry twice.
    if (isBusy) return
    const wanted = validateNewEntryPath(folder, text)
    if (!wanted.ok) return setError('files.create_invalid')
    setError(null)
    setBusy(true)
    const created = await createWorkspaceEntry(place, wanted.path, kind)
    setBusy(false)
    // Covers everything but success: a name that is taken has its own message, any other outcome
    // the general one.
    if (created !== 'created') return setError(created === 'exists' ? 'files.create_exists' : 'files.create_failed')
    // Who looks at something else by now stays there.
    const isSeen = field.current !== null
    // `isSeen` is read before this call, so whatever the tree does to the form now can't change
    // it. The ref is null once the form has left the page.
    tree.made(wanted.path)
    void refreshChanges()
    if (kind === 'file' && isSeen) openFileInEditor(openPane, wanted.path, scope)
  }

  return (
    <form
      className={styles.making}
      onSubmit={create}
      onKeyDown={(event) => {
        // While an input method composes, Escape belongs to it and must not close the form.
        // Otherwise it stops here, so that handlers further up don't act on it too.
        if (event.key !== 'Escape' || isComposing(event)) return
        event.preventDefault()
        event.stopPropagation()
        tree.leave()
      }}
    >
      <InputGroup className={fields.box}>
        {folder && <span className={styles.base}>{folder}/</span>}
        <Input
          ref={field}
          value={text}
          onValueChange={setText}
          placeholder={translate(`files.new_${kind}_placeholder`)}
          aria-label={translate(`files.new_${kind}`)}
          aria-invalid={error !== null}
          aria-describedby={error ? errorId : undefined}
          autoComplete="off"
          spellCheck={false}
        />
      </InputGroup>
      {error && (
        <p id={errorId} role="alert">
          {translate(error)}
        </p>
      )}
      <div>
        <Button variant="ghost" data-size="compact" onClick={tree.leave}>
          {translate('action.cancel')}
        </Button>
        <Button type="submit" variant="primary" data-size="compact" loading={isBusy}>
          {translate('files.create')}
        </Button>
      </div>
    </form>
  )
}
