/** The text field with its two menus: all that a typed key draws. */
import { memo, useEffect, useImperativeHandle, useRef } from 'react'
import { useStore } from 'zustand'
import { takePaste } from '#renderer/composer/attachments/takeIn.ts'
import { useFocusReturn } from '#renderer/composer/focus/useFocusReturn.ts'
import { useMentions } from '#renderer/composer/mentions/useMentions.tsx'
import { useSlashCommands } from '#renderer/composer/slash/useSlashCommands.tsx'
import { written } from '#renderer/foundation/kept/drafts.ts'
import { useApp, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { isImeComposing, readConversation } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { type Box, editDraft, isLeaving } from './box.ts'
import styles from './composer.module.css'
import { startAutomation, writeDraft } from './edits.ts'
import { type FieldKey, takeFieldKey } from './fieldKeys.ts'
import { readRecentPrompts } from './recentPrompts.ts'
import { sendDraft } from './send.ts'
import { useFieldText } from './useFieldText.ts'

interface FieldProps {
  box: Box
  placeholder: string
  cloud: boolean
  /** Nothing can be sent. */
  disabled: boolean
  /** One can write all the same. */
  writable: boolean
}

export const Field = memo(function Field({ box, placeholder, cloud, disabled, writable }: FieldProps) {
  useLocale()
  const draft = useStore(box.draft, (state) => written(state).text)
  const leaving = useStore(box.draft, (state) => (isLeaving(state) ? state.text.trim() : ''))
  const sending = useStore(box.draft, ({ sending }) => sending)
  const earlierPrompts = useEarlierPrompts(box)
  const { field } = box
  const isWritten = useFieldText(box, draft)
  useFocusReturn(field, disabled)
  useEmptiedEvent(box, draft === '')

  const setDraft = (text: string, caret?: number) => writeDraft(box, text, caret)
  // A menu would take the arrow keys from somebody who is leafing through earlier messages.
  const menuNeeds = { draft, setDraft, field, disabled: disabled || box.cursor?.text === draft }
  const mentions = useMentions(menuNeeds)
  const slash = useSlashCommands({
    ...{ ...menuNeeds, cloud, disabled: menuNeeds.disabled || sending },
    onSend: () => void sendDraft(box),
    onAutomation: (wish) => startAutomation(box, wish),
  })
  useImperativeHandle(box.menus, () => ({ claim: slash.claim, syncCaret: mentions.syncCaret }))

  function onKeyDown(event: FieldKey) {
    if (isImeComposing(event) || event.defaultPrevented) return
    const isTaken = mentions.onKeyDown(event) || slash.onKeyDown(event) || takeFieldKey(box, event, earlierPrompts)
    if (isTaken) event.preventDefault()
  }

  return (
    <>
      <textarea
        ref={field}
        className={`${styles.field} scroll`}
        rows={1}
        dir="auto"
        aria-label={translate('composer.label')}
        // A message on its way stays in sight, and out of the way of the next one.
        placeholder={leaving || placeholder}
        data-leaving={leaving ? '' : undefined}
        disabled={disabled && !writable}
        onChange={({ target }) => {
          if (!isWritten()) return
          box.cursor = null
          editDraft(box, { text: target.value })
          mentions.syncCaret()
        }}
        onSelect={mentions.syncCaret}
        onKeyDown={onKeyDown}
        onPaste={(event) => takePaste(box, event)}
      />
      {mentions.popup}
      {slash.popup}
    </>
  )
})

/** What the person has said in the open conversation, else lately in this folder. Read when it is asked for. */
function useEarlierPrompts(box: Box) {
  const registry = useRegistry()
  const activeId = useApp(({ activeId }) => activeId)
  return (): readonly string[] => {
    const view = readConversation(registry, activeId)?.view
    if (!view) return readRecentPrompts(box.facts.person, box.facts.folder)
    return view.transcript.flatMap((row) =>
      row.kind === 'person' && !row.isFromPeer && row.text.trim() ? [row.text] : [],
    )
  }
}

/** Those who listen to the field hear of it too when it is emptied for the person. */
function useEmptiedEvent({ field }: Box, isEmpty: boolean) {
  const wasEmpty = useRef(isEmpty)
  useEffect(() => {
    if (isEmpty && !wasEmpty.current) field.current?.dispatchEvent(new Event('input', { bubbles: true }))
    wasEmpty.current = isEmpty
  }, [field, isEmpty])
}
