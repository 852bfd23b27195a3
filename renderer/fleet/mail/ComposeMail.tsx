/** Where the person writes to an agent in the place of another one. */
import { type FormEvent, type ReactNode, useId } from 'react'
import { longestMail } from '#renderer/foundation/fleet/mailText.ts'
import { getLocale, translate } from '#renderer/foundation/texts/texts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { utf8Length } from '#core/web.ts'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ArrowUpIcon, ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import controls from '#renderer/composer/box/controls.module.css'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import styles from './mail.module.css'

/**
 * One end to choose from: `value` is handed to `onChange`, `label` is what the person reads.
 */
export interface MailPlace {
  value: string
  label: string
}

interface EndProps {
  /** "From", and what that is in full. */
  word: string
  /**
   * Also the accessible name. The button adds the choice to it, as in "From: Red".
   */
  label: string
  /** Without any to choose from, its id is written by hand. */
  places: readonly MailPlace[]
  /**
   * Null while nobody is chosen: a dash on the button, an empty field where the id is written by
   * hand.
   */
  value: string | null
  disabled: boolean
  /**
   * Put on the field or on the button, whichever of the two is shown, so the end is found by the
   * same attribute in both cases.
   */
  data: Readonly<Record<`data-${string}`, string>>
  onChange(value: string): void
}

export function MailEnd({ word, label, places, value, disabled, data, onChange }: EndProps): ReactNode {
  // A menu without entries would leave no way to name anyone. The field is made read-only rather
  // than disabled, so its id can still be focused and copied.
  if (places.length === 0) {
    return (
      <input
        {...data}
        className={styles.id}
        aria-label={label}
        placeholder={translate('fleet.board.source_placeholder')}
        readOnly={disabled}
        value={value ?? ''}
        onChange={({ target }) => onChange(target.value)}
      />
    )
  }
  // A value that is not among the places also shows the dash, not its bare id.
  const name = places.find((place) => place.value === value)?.label ?? '—'
  return (
    <OptionMenu
      label={label}
      align="start"
      trigger={
        <button {...data} type="button" disabled={disabled} aria-label={`${label}: ${name}`}>
          <small>{word}</small>
          <span className="cut">{name}</span>
          <ChevronDownIcon size={12} />
        </button>
      }
      groups={[{ value, options: places, onChange }]}
    />
  )
}

/**
 * The form keeps neither words nor choices: all of it comes from the caller and goes back through
 * the callbacks.
 */
interface ComposeMailProps {
  /** From whom to whom. */
  ends: ReactNode
  /**
   * Doubles as the placeholder unless one is given.
   */
  label: string
  placeholder?: string
  text: string
  onText(text: string): void
  wakes: boolean
  wakeLabel: string
  onWakes(wakes: boolean): void
  busy: boolean
  /**
   * The caller's verdict, which has to cover the length as well: the form marks a text that is too
   * long but doesn't hold it back by itself.
   */
  canSend: boolean
  onSend(): void
  /** What has become of the last one, or what is missing. */
  children?: ReactNode
}

/**
 * Bytes of the trimmed text, so blanks around it cost nothing, and a text of exactly `longestMail`
 * bytes is still allowed.
 */
export const isTooLong = (text: string): boolean => utf8Length(text.trim()) > longestMail

/**
 * The unit is written the way the current locale does it; the count beside it in the note carries
 * none.
 */
const inBytes = (count: number) =>
  new Intl.NumberFormat(getLocale(), { style: 'unit', unit: 'byte', unitDisplay: 'narrow' }).format(count)

export function ComposeMail(props: ComposeMailProps): ReactNode {
  const { ends, label, placeholder = label, text, onText, wakes, wakeLabel, onWakes, busy, canSend, onSend } = props
  const wakeId = useId()
  // Ties the note about the size to the text field. It is referred to only while the text is too
  // long, because the note isn't on the page otherwise.
  const sizeId = useId()
  const isLong = isTooLong(text)
  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // The button keeps the focus while it is disabled, so the same condition is checked here
    // again, whatever set off the submit.
    if (canSend && !busy) onSend()
  }
  return (
    <form className={styles.compose} data-fleet-mail-form="" onSubmit={submit}>
      <div className={styles.ends}>{ends}</div>
      <textarea
        rows={2}
        aria-label={label}
        placeholder={placeholder}
        aria-invalid={isLong || undefined}
        aria-describedby={isLong ? sizeId : undefined}
        readOnly={busy}
        dir="auto"
        data-fleet-mail-summary=""
        value={text}
        onChange={({ target }) => onText(target.value)}
      />
      {props.children}
      <div className={styles.controls}>
        <Switch
          id={wakeId}
          checked={wakes}
          disabled={busy}
          aria-label={wakeLabel}
          data-fleet-mail-wake=""
          onCheckedChange={onWakes}
        />
        <span aria-hidden>{wakeLabel}</span>
        <span className="space" />
        {isLong && (
          <span id={sizeId} className={styles.long}>
            {translate('ui.textarea.count', { n: formatNumber(utf8Length(text.trim())), max: inBytes(longestMail) })}
          </span>
        )}
        <IconButton
          type="submit"
          label={translate('composer.send')}
          icon={<ArrowUpIcon />}
          className={controls.send}
          aria-busy={busy || undefined}
          disabled={!canSend || busy}
          focusableWhenDisabled
          data-fleet-mail-submit=""
        />
      </div>
    </form>
  )
}
