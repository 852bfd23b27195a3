/*
 * Draws a labelled search box with a count, a spinner for slow answers and a clear button. The
 * text is kept here unless the page passes `value`. Typing arrives through the input's
 * `onValueChange` and Escape through `hearKey`; both end in `change`, which stores the text where
 * it is kept here and tells the page either way. The visible count and spinner are hidden from
 * screen readers, which get `status` from a live region instead.
 */
import { type KeyboardEvent, type ReactNode, type Ref, useEffect, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { CloseIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { Field, FieldLabel } from './Field.tsx'
import styles from './fields.module.css'
import { Input, InputClear, InputGroup } from './Input.tsx'

export interface SearchFieldProps {
  label: ReactNode
  labelVisible?: boolean
  placeholder?: string
  /**
   * Once given, the page holds the text: what is typed stays only if the page passes it back.
   */
  value?: string
  defaultValue?: string
  onValueChange?(value: string): void
  onSubmit?(value: string): void
  /** What was asked is on its way. */
  busy?: boolean
  /** Milliseconds before the spinner shows: quick answers need none. */
  busyDelay?: number
  disabled?: boolean
  size?: 'default' | 'small'
  /** For screen readers: how many were found. */
  status?: ReactNode
  /** The same, for everybody. */
  count?: number | undefined
  /** Names its parts on the page: `data-MARKER`, `data-MARKER-count` and `data-MARKER-clear`. */
  marker?: string
  autoFocus?: boolean
  onKeyDown?(event: KeyboardEvent<HTMLInputElement>): void
  ref?: Ref<HTMLInputElement>
  className?: string
}

/** True once something has gone on for that long. */
function useLasting(on: boolean, delay: number): boolean {
  const [lasts, setLasts] = useState(false)
  // The cleanup runs when `on` or `delay` changes and when the field goes away; it stops the timer
  // and takes the result back. With a delay of 300, an answer after 200 ms cancels the timer and
  // no spinner appears, while one after 500 ms shows it for about 200 ms.
  useEffect(() => {
    if (!on) return
    const cancel = afterTask(() => setLasts(true), delay)
    return () => {
      cancel()
      setLasts(false)
    }
  }, [on, delay])
  // `lasts` is set back only after the render in which `on` became false. Testing `on` as well
  // keeps that render from still saying true.
  return on && lasts
}

/**
 * `count` must be listed before `status`, whose default reads it: a default can use only names
 * bound before it.
 */
export function SearchField({
  label,
  labelVisible = false,
  placeholder,
  value,
  defaultValue = '',
  onValueChange,
  onSubmit,
  busy = false,
  busyDelay = 300,
  disabled = false,
  size = 'default',
  count,
  status = count,
  marker,
  autoFocus,
  onKeyDown,
  ref,
  className,
}: SearchFieldProps): ReactNode {
  useLocale()
  // `defaultValue` counts on the first render only; a later change to it does not alter the text.
  const [written, setWritten] = useState(defaultValue)
  const text = value ?? written
  const isSlow = useLasting(busy, busyDelay)

  // With the marker `files`, the part `-count` gives `{ 'data-files-count': '' }`. Without a
  // marker there is nothing to spread, and no attribute appears.
  const named = (part: string) => marker && { [`data-${marker}${part}`]: '' }

  function change(next: string) {
    if (value === undefined) setWritten(next)
    onValueChange?.(next)
  }

  function hearKey(event: KeyboardEvent<HTMLInputElement>) {
    onKeyDown?.(event)
    // The page hears the key first and can claim it with `preventDefault`. While an input method
    // composes, Enter and Escape belong to it: Enter there accepts a word and must not start the
    // search.
    if (event.defaultPrevented || isComposing(event)) return
    // Only a box with text in it uses up Escape. The first press clears it; a second one passes
    // through and can close what is around.
    if (event.key === 'Escape' && text) {
      // The dialog around must not close as well.
      event.preventDefault()
      event.stopPropagation()
      change('')
    } else if (event.key === 'Enter' && onSubmit) {
      // What it leads to may take the focus, and would be pressed by the same key.
      event.preventDefault()
      onSubmit(text)
    }
  }

  return (
    <Field className={joinClasses(styles.field, className)} disabled={disabled} data-size={size}>
      <FieldLabel className={labelVisible ? styles.label : classes.unseen}>{label}</FieldLabel>
      <InputGroup className={styles.box}>
        <SearchIcon size={size === 'small' ? 14 : 16} />
        <Input
          ref={ref}
          type="search"
          autoComplete="off"
          spellCheck={false}
          enterKeyHint="search"
          autoFocus={autoFocus}
          placeholder={placeholder}
          value={text}
          onValueChange={change}
          onKeyDown={hearKey}
          aria-busy={busy || undefined}
          {...named('')}
        />
        {count !== undefined && (
          <span aria-hidden className={styles.count} {...named('-count')}>
            {count}
          </span>
        )}
        {isSlow && <span aria-hidden className={classes.spinner} />}
        <InputClear
          tabIndex={-1}
          aria-label={translate('ui.search.clear')}
          className={styles.clear}
          {...named('-clear')}
        >
          <CloseIcon size={14} />
        </InputClear>
      </InputGroup>
      <span className={classes.unseen} aria-live="polite">
        {status}
      </span>
    </Field>
  )
}
