/*
 * Shows a name with a button to edit it, and swaps the row for a form while the shared `renaming`
 * flag is set. Because the flag lives in a store, the pencil beside the name and the Escape key in
 * ProfilePanel work on the same form. What is written is kept under the id of its owner until it
 * is saved or cancelled.
 */
import { type FormEvent, type ReactNode, useEffect, useRef } from 'react'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { setVuzezRenaming, useVuzezView } from '#renderer/shell/stores/vuzezView.ts'
import styles from './profile.module.css'

interface ProfileNameRowProps {
  /** Whose it is. */
  id: string
  name: string
  /** What can be written there. */
  hint: string
  /** Answers whether it was saved. */
  onSave(name: string): Promise<boolean>
}

export function ProfileNameRow(props: ProfileNameRowProps): ReactNode {
  const isRenaming = useVuzezView(({ renaming }) => renaming)
  const edit = useRef<HTMLButtonElement>(null)
  // Remembers the flag from the render before, so that focus moves only when renaming has just
  // ended and not when the row first appears. If something else has focus by then, it keeps it.
  const was = useRef(isRenaming)
  useEffect(() => {
    // Whoever has written goes on where they began.
    if (was.current && !isRenaming && !focusedElement()) giveFocus(edit.current)
    was.current = isRenaming
  }, [isRenaming])
  if (isRenaming) return <ProfileNameForm {...props} />
  return (
    <div className={styles.trait}>
      <span>{translate('your_vuzez.name.label')}</span>
      <span className="cut" data-vuzez-name="">
        {props.name}
      </span>
      <Button
        ref={edit}
        variant="ghost"
        data-size="compact"
        aria-label={translate('your_vuzez.edit_name')}
        onClick={() => setVuzezRenaming(true)}
        data-vuzez-rename=""
      >
        {translate('your_vuzez.edit')}
      </Button>
    </div>
  )
}

const longest = 32
/**
 * Spreading counts code points, not UTF-16 units, so an emoji that is a surrogate pair isn't cut
 * in half at the limit. Forty pasted letters become 32.
 */
const firstLetters = (text: string) => [...text].slice(0, longest).join('')

function ProfileNameForm({ id, name, hint, onSave }: ProfileNameRowProps) {
  // The id in the key keeps the draft for one specialist from turning up in the form of another.
  const { text, write, finish } = useKeptText(`vuzez name ${id}`, name)
  const field = useRef<HTMLInputElement>(null)
  // The old name is selected once the form appears, so typing replaces it.
  useEffect(() => field.current?.select(), [])

  async function save(event: FormEvent) {
    event.preventDefault()
    // The form closes before the answer is there. Only a successful save calls `finish`; after a
    // failure the text stays kept, and the form shows it again when it is next opened.
    setVuzezRenaming(false)
    if (await onSave(text.trim())) finish(text)
  }
  function giveUp() {
    // Cancelling lets the draft go, unlike a failed save or Escape, which only resets the flag.
    finish(text)
    setVuzezRenaming(false)
  }
  return (
    <form className={styles.naming} onSubmit={(event) => void save(event)}>
      <TextField
        ref={field}
        label={translate('your_vuzez.name.label')}
        description={hint}
        value={text}
        onValueChange={(value) => write(firstLetters(value))}
        data-vuzez-name-input=""
      />
      <div className={styles.actions}>
        <Button variant="ghost" data-size="compact" onClick={giveUp}>
          {translate('action.cancel')}
        </Button>
        <Button variant="primary" data-size="compact" type="submit" data-vuzez-name-save="">
          {translate('your_vuzez.name.save')}
        </Button>
      </div>
    </form>
  )
}
