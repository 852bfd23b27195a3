/** A comment being written, under the lines that it is about. */
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import type { LineComment } from '#renderer/review/comments/types.ts'
import styles from './diff.module.css'

const longest = 4000

interface CommentComposerProps {
  comment: LineComment
  /** It was only just begun, and the keys go on in here. */
  takesFocus: boolean
  onText(text: string): void
  onQueue(): void
  onClose(): void
}

/**
 * The text isn't kept here: it comes in with `comment`, and each edit goes out through `onText`.
 * Only the refusal of a blank text is state of this component.
 */
export function CommentComposer({ comment, takesFocus, onText, onQueue, onClose }: CommentComposerProps): ReactNode {
  useLocale()
  const { path, startLine, endLine, snippet, text } = comment
  const name = useVuzezStatus(({ name }) => name)
  const [isRefused, setRefused] = useState(false)
  const field = useRef<HTMLTextAreaElement>(null)
  // The parent puts the element that this is drawn into under its line in an effect of its own,
  // and a child's effects run first. Focus given at once could go to a field that isn't in the
  // page yet, where it does nothing; a frame later it is there.
  useEffect(() => {
    if (!takesFocus) return
    const frame = requestAnimationFrame(() => field.current?.focus())
    return () => cancelAnimationFrame(frame)
  }, [takesFocus])

  // The button is disabled while the text is blank, but the keys lead here as well. So blankness
  // is tested again, and the refusal is shown with the focus in the field.
  function queue() {
    if (text.trim()) onQueue()
    else {
      setRefused(true)
      field.current?.focus()
    }
  }

  function onKeyDown(event: KeyboardEvent) {
    // While characters are being composed, Enter and Escape belong to the input method and must
    // neither queue nor close.
    if (isComposing(event.nativeEvent)) return
    const isQueue = event.key === 'Enter' && (event.ctrlKey || event.metaKey)
    if (!isQueue && event.key !== 'Escape') return
    event.preventDefault()
    // Handlers further up don't hear these two. A plain Enter has returned above and still breaks
    // the line.
    event.stopPropagation()
    if (isQueue) queue()
    else onClose()
  }

  const title =
    startLine === endLine
      ? translate('review.pending.composer_title', { path, line: startLine })
      : translate('review.pending.composer_range_title', { path, start: startLine, end: endLine })
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys of the field and of the buttons beside it
    <div className={`card ${styles.composer}`} onKeyDown={onKeyDown}>
      <header>
        <span>{title}</span>
        <IconButton label={translate('action.close')} icon={<CloseIcon size={14} />} onClick={onClose} />
      </header>
      {snippet && <pre>{snippet}</pre>}
      <textarea
        ref={field}
        aria-label={translate('review.feedback.label')}
        aria-invalid={isRefused || undefined}
        placeholder={translate('review.pending.placeholder', { name })}
        rows={3}
        maxLength={longest}
        value={text}
        onChange={({ target }) => {
          onText(target.value)
          // Any edit takes the refusal back, even one that leaves the text blank; the next try to
          // queue brings it up again.
          setRefused(false)
        }}
      />
      {isRefused && <p role="alert">{translate('review.pending.empty_error')}</p>}
      <footer>
        <Button variant="ghost" data-size="compact" onClick={onClose}>
          {translate('action.cancel')}
        </Button>
        <Button data-size="compact" disabled={!text.trim()} onClick={queue}>
          {translate('review.pending.queue')}
        </Button>
      </footer>
    </div>
  )
}
