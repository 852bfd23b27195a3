/*
 * Edits the words of one fact under a field named after its id, so they outlive the editor. Typing
 * goes to the kept text, and saving trims it and passes it to the owner. The kept words are let go
 * when the owner answers true or the person cancels; Escape closes and leaves them.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { longestFact } from '#core/engine/memory.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { fieldOf } from './begun.ts'
import styles from './memory.module.css'

interface MemoryFactEditorProps {
  /** Of the fact. */
  id: string
  /** As it stands there now. */
  first: string
  /** It was forgotten meanwhile. */
  isLost?: boolean
  label: string
  labelHidden?: boolean
  /** Answers whether it was saved. */
  onSave(text: string): Promise<boolean>
  onClose(): void
}

/** One fact in words. Until they are saved or given up, they are there again whenever somebody goes on with them. */
export function MemoryFactEditor(props: MemoryFactEditorProps): ReactNode {
  const { id, first, isLost = false, label, labelHidden = false, onSave, onClose } = props
  const { text, write, finish } = useKeptText(fieldOf(id), first)
  const field = useRef<HTMLTextAreaElement>(null)
  const written = text.trim()

  function giveUp() {
    finish(text)
    onClose()
  }

  async function save() {
    // With the fact "Likes tea", the text "Likes tea " trims to the same words, so nothing is sent
    // and the editor closes. A forgotten fact goes on to be saved even unchanged, since that
    // brings it back.
    if (written === first && !isLost) return giveUp()
    // Enter gets here even while the save button is disabled.
    if (!written) return
    // The owner may close the editor before the answer comes. After a false the words stay kept,
    // ready for the next opening.
    if (await onSave(written)) finish(text)
  }

  useLayoutEffect(() => {
    const { length } = field.current!.value
    field.current!.focus()
    field.current!.setSelectionRange(length, length)
  }, [])
  return (
    <div className={styles.editor}>
      <TextArea
        ref={field}
        rows={2}
        maxLength={longestFact}
        value={text}
        data-memory-field=""
        {...{ label, labelHidden }}
        onValueChange={write}
        onEnter={() => void save()}
        onKeyDown={(event) => {
          // While an input method is composing, Escape belongs to it.
          if (event.key !== 'Escape' || isComposing(event)) return
          // The sheet around it stays.
          event.preventDefault()
          event.stopPropagation()
          onClose()
        }}
      />
      <div className={styles.actions}>
        <Button variant="ghost" data-size="compact" onClick={giveUp}>
          {translate('action.cancel')}
        </Button>
        <Button
          variant="primary"
          data-size="compact"
          data-memory-save=""
          disabled={!written}
          onClick={() => void save()}
        >
          {translate('your_vuzez.memory.save')}
        </Button>
      </div>
    </div>
  )
}
