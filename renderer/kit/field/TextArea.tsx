/*
 * Draws a text box of several lines with its label, description, error and a counter that appears
 * near the limit. The text is kept here or, if `value` is given, by the page; a change goes to
 * `onChange` first, then into the state kept here, then to `onValueChange`. One id is the root of
 * the others, which tie label, hint and error to the box. Screen readers are spared the running
 * counter and hear a message once the limit is reached.
 */
import {
  type ChangeEvent,
  type ComponentPropsWithRef,
  type KeyboardEvent,
  type ReactNode,
  useId,
  useState,
} from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './fields.module.css'

/**
 * The native `value` and `defaultValue` also allow numbers and lists. They are declared anew as
 * strings because the counter relies on the length of the text.
 */
export interface TextAreaProps extends Omit<ComponentPropsWithRef<'textarea'>, 'value' | 'defaultValue'> {
  label: ReactNode
  labelHidden?: boolean
  description?: ReactNode
  error?: ReactNode
  /** For what a machine reads. */
  mono?: boolean
  value?: string
  defaultValue?: string
  onValueChange?(value: string): void
  /** Enter without Shift or Alt, which then begins no new line. */
  onEnter?(event: KeyboardEvent<HTMLTextAreaElement>): void
  /** It grows with its text up to this many lines, then scrolls. */
  maxRows?: number
  /** How many characters before the limit the counter appears. */
  countNear?: number
}

/**
 * By default `countNear` is a tenth of `maxLength`, but at least 20. A limit of 1000 gives 100, so
 * the counter appears at 900 characters; a limit of 50 gives 20, so it appears at 30. With a limit
 * of 20 or less it is there from the start.
 */
export function TextArea({
  label,
  labelHidden = false,
  description,
  error,
  mono = false,
  value,
  defaultValue = '',
  onValueChange,
  onEnter,
  rows = 3,
  maxRows = 10,
  maxLength,
  countNear = maxLength ? Math.max(20, Math.round(maxLength / 10)) : 0,
  className,
  onChange,
  onKeyDown,
  id,
  disabled,
  style,
  'aria-describedby': ownDescription,
  'aria-invalid': ownInvalid,
  ...props
}: TextAreaProps): ReactNode {
  useLocale()
  const freshId = useId()
  const ownId = id ?? freshId
  const [written, setWritten] = useState(defaultValue)
  const text = value ?? written
  const isNear = maxLength !== undefined && text.length >= maxLength - countNear
  // Not `===`: the browser holds back typing at `maxLength`, but a value set by the page can be
  // longer.
  const isFull = maxLength !== undefined && text.length >= maxLength
  const [hintId, errorId] = [`${ownId}-hint`, `${ownId}-error`]
  // The ids of hint and error are listed only while those elements are drawn, so the attribute
  // does not point at something absent.
  const describedBy = [ownDescription, description && hintId, error && errorId].filter(Boolean).join(' ')

  function hearChange(event: ChangeEvent<HTMLTextAreaElement>) {
    // Read before any callback runs, so that the state and `onValueChange` get what was typed even
    // if `onChange` alters the element.
    const next = event.target.value
    onChange?.(event)
    // If the page holds the text, nothing is stored here, and React puts the old text back unless
    // the page passes on the new one.
    if (value === undefined) setWritten(next)
    onValueChange?.(next)
  }

  function hearKey(event: KeyboardEvent<HTMLTextAreaElement>) {
    onKeyDown?.(event)
    if (event.defaultPrevented || !onEnter || event.key !== 'Enter') return
    // While an input method composes, Enter accepts the word being written; taking it here would
    // send off unfinished text.
    if (event.shiftKey || event.altKey || isComposing(event)) return
    event.preventDefault()
    onEnter(event)
  }

  // `className` goes to the outer element, and the remaining native props to the text box. They
  // are spread first, so the attributes after them win. The page's `style` comes last in its
  // object and can therefore replace `--rows` and `--max-rows`.
  return (
    <div
      className={joinClasses(styles.field, className)}
      data-disabled={disabled ? '' : undefined}
      data-invalid={error ? '' : undefined}
    >
      <label htmlFor={ownId} className={labelHidden ? classes.unseen : styles.label}>
        {label}
      </label>
      <textarea
        {...props}
        {...{ rows, maxLength, disabled }}
        id={ownId}
        value={text}
        aria-invalid={error ? true : ownInvalid}
        aria-describedby={describedBy || undefined}
        data-mono={mono ? '' : undefined}
        className={joinClasses(styles.box, styles.area)}
        style={{ '--rows': rows, '--max-rows': maxRows, ...style } as typeof style}
        onChange={hearChange}
        onKeyDown={hearKey}
      />
      {(description || isNear) && (
        <div className={styles.foot}>
          {description ? (
            <p id={hintId} className={styles.description}>
              {description}
            </p>
          ) : (
            <span />
          )}
          {isNear && (
            <span aria-hidden className={styles.count} data-limit={isFull ? '' : undefined}>
              {translate('ui.textarea.count', { n: formatNumber(text.length), max: formatNumber(maxLength) })}
            </span>
          )}
        </div>
      )}
      {error && (
        <p id={errorId} role="alert" className={styles.error}>
          {error}
        </p>
      )}
      <span className={classes.unseen} aria-live="polite">
        {isFull && translate('ui.textarea.limit', { max: formatNumber(maxLength) })}
      </span>
    </div>
  )
}
