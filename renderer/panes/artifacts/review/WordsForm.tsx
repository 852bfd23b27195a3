import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import styles from '#renderer/panes/artifacts/artifacts.module.css'

interface WordsFormProps {
  label: string
  placeholder?: string
  /** What the button says. */
  done: string
  text?: string
  busy?: boolean
  onDone(text: string): void
  onChange?(text: string): void
  onClose(): void
  /** Stands in place of the buttons. */
  children?: ReactNode
}

/** A few words, written where they belong. */
export function WordsForm(props: WordsFormProps): ReactNode {
  const { label, placeholder, done, busy = false, onDone, onChange, onClose, children } = props
  const [text, setText] = useState(props.text ?? '')
  const field = useRef<HTMLTextAreaElement>(null)
  const opener = useRef<Element | null>(null)
  useEffect(() => {
    // A pane that comes back takes no focus.
    if (!opener.current) {
      opener.current = document.activeElement
      field.current?.focus()
    }
    return () => {
      const isLost = document.activeElement === document.body
      if (isLost && opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true })
    }
  }, [])
  const finish = () => text.trim() && !busy && onDone(text.trim())

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event.nativeEvent)) return
    const isDone = event.key === 'Enter' && (event.ctrlKey || event.metaKey)
    if (!isDone && event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    if (isDone) finish()
    else onClose()
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys of the field and of the buttons below it
    <div className={`card ${styles.words}`} onKeyDown={onKeyDown}>
      <textarea
        ref={field}
        dir="auto"
        rows={2}
        aria-label={label}
        placeholder={placeholder}
        value={text}
        onChange={({ target }) => {
          setText(target.value)
          onChange?.(target.value)
        }}
      />
      {children || (
        <footer>
          <Button variant="ghost" data-size="compact" onClick={onClose}>
            {translate('action.cancel')}
          </Button>
          <Button data-size="compact" loading={busy} disabled={!text.trim()} onClick={finish}>
            {done}
          </Button>
        </footer>
      )}
    </div>
  )
}
