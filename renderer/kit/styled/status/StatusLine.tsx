/*
 * Tells a state in one line, by mark, word and detail, and offers the same line as a button that
 * opens something. StatusLine asks StateGlyph whether the state has a mark and leaves the mark out
 * if not, so any string will do as a state. StatusLineButton wraps a StatusLine and adds the open
 * state and a chevron.
 */
import type { ComponentPropsWithRef, ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { hasStateGlyph, StateGlyph } from './StateGlyph.tsx'
import styles from './status.module.css'

export interface StatusLineProps {
  /** "running", "ready", "needs-you" and "blocked" have a mark; the others are told by their word. */
  state: string
  word: ReactNode
  detail?: ReactNode
  /** The detail may take several lines. */
  multiline?: boolean
  /** The word is then only heard. */
  markOnly?: boolean
  /** Of the mark, in px. */
  size?: number
  /** In place of the mark. */
  glyph?: ReactNode
  className?: string
}

export function StatusLine({
  state,
  word,
  detail,
  multiline = false,
  markOnly = false,
  size = 13,
  glyph,
  className,
}: StatusLineProps): ReactNode {
  const mark = hasStateGlyph(state) ? <StateGlyph state={state} size={size} /> : null
  // `glyph` and `detail` play no part here. Without a mark of its own the state shows nothing at
  // all. The word becomes the image's name, which takes a string; other nodes give no name.
  if (markOnly) {
    return mark ? (
      <span data-state={state} className={joinClasses(styles.status, className)}>
        <span role="img" aria-label={typeof word === 'string' ? word : undefined} className={styles.mark}>
          {mark}
        </span>
      </span>
    ) : null
  }
  // Null counts as no glyph and falls back to the mark. The mark is hidden from screen readers,
  // since the word stands beside it.
  const shown = glyph ?? mark
  // Compared one by one so that a detail of 0 is still shown; a plain truth test would drop it.
  const hasDetail = detail !== undefined && detail !== null && detail !== ''
  return (
    <span data-state={state} className={joinClasses(styles.status, multiline && styles.multiline, className)}>
      {shown ? (
        <span aria-hidden className={styles.mark}>
          {shown}
        </span>
      ) : null}
      <span className={styles.word}>{word}</span>
      {hasDetail ? (
        <span className={styles.detail}>
          {multiline ? null : '· '}
          {detail}
        </span>
      ) : null}
    </span>
  )
}

/**
 * Takes whatever a button takes, except children: the content is made from the state, the word and
 * the detail.
 */
export interface StatusLineButtonProps extends Omit<ComponentPropsWithRef<'button'>, 'children'> {
  state: string
  word: ReactNode
  detail?: ReactNode
  /** Whether what it opens is open. */
  open: boolean
  chevron?: boolean
}

/**
 * The caller's props come first, so they can't override `aria-expanded`, which follows `open`. The
 * type is "button" unless told otherwise, so that it doesn't submit a form. `data-open` is present
 * but empty while open, and absent when closed.
 */
export const StatusLineButton = ({
  state,
  word,
  detail,
  open,
  chevron = true,
  className,
  type = 'button',
  ...props
}: StatusLineButtonProps): ReactNode => (
  <button {...props} type={type} aria-expanded={open} className={joinClasses(styles.button, className)}>
    <StatusLine state={state} word={word} detail={detail} />
    {chevron ? <ChevronDownIcon size={12} className={styles.chevron} data-open={open ? '' : undefined} /> : null}
  </button>
)
