import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import styles from '#renderer/panes/artifacts/artifacts.module.css'
import { dropBegunComment } from '#renderer/review/comments/begun.ts'
import { keepBegunWords, useBegunWords } from './comments.ts'

interface WordsFormProps {
  /** Where its words are kept until they are done: looking elsewhere meanwhile is no reason to lose them. */
  scope: string
  about: string
  label: string
  placeholder?: string
  /** What the button says. */
  done: string
  /** What it begins with. */
  text?: string
  busy?: boolean
  /**
   * Given where it is there for its words alone, and not because somebody has just asked for it. Whoever goes on writing does
   * so with this: emptied for a moment, it must not go away under their hands.
   */
  onTake?: (() => void) | undefined
  onDone(text: string): void
  onChange?(text: string): void
  /** Its words go with it, and can be had back for a moment. */
  onClose(): void
  /** Stands in place of the buttons. */
  children?: ReactNode
}

/** A few words, written where they belong. */
export function WordsForm(props: WordsFormProps): ReactNode {
  const { scope, about, label, placeholder, done, busy = false, onTake, onDone, onChange, children } = props
  const isLeft = onTake !== undefined
  const text = useBegunWords(scope, about) ?? props.text ?? ''
  const field = useRef<HTMLTextAreaElement>(null)
  const opener = useRef<Element | null>(null)
  useEffect(() => {
    // A pane that comes back takes no focus.
    if (isLeft) opener.current = null
    else if (!opener.current) {
      opener.current = document.activeElement
      const own = field.current!
      // Who has gone into it themselves keeps their place there.
      if (opener.current !== own) {
        own.focus()
        own.setSelectionRange(own.value.length, own.value.length)
      }
    }
    return () => {
      const isLost = document.activeElement === document.body
      if (isLost && opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true })
    }
  }, [isLeft])
  const finish = () => text.trim() && !busy && onDone(text.trim())
  function onClose() {
    dropBegunComment(scope, about)
    props.onClose()
  }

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
        readOnly={busy}
        aria-label={label}
        placeholder={placeholder}
        value={text}
        onFocus={onTake}
        onChange={({ target }) => {
          keepBegunWords(scope, about, target.value)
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
