import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { longestFact } from '#core/engine/memory.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import styles from './memory.module.css'

interface MemoryFactEditorProps {
  initial: string
  label: string
  labelHidden?: boolean
  onSave(text: string): void
  onCancel(): void
}

/** One fact in words. Enter saves them, Escape leaves them. */
export function MemoryFactEditor(props: MemoryFactEditorProps): ReactNode {
  const { initial, label, labelHidden = false, onSave, onCancel } = props
  const [text, setText] = useState(initial)
  const field = useRef<HTMLTextAreaElement>(null)
  const written = text.trim()
  const save = () => written && onSave(written)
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
        onValueChange={setText}
        onEnter={save}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || isComposing(event)) return
          // The sheet around it stays.
          event.preventDefault()
          event.stopPropagation()
          onCancel()
        }}
      />
      <div className={styles.actions}>
        <Button variant="ghost" data-size="compact" onClick={onCancel}>
          {translate('action.cancel')}
        </Button>
        <Button variant="primary" data-size="compact" data-memory-save="" disabled={!written} onClick={save}>
          {translate('your_vuzez.memory.save')}
        </Button>
      </div>
    </div>
  )
}
