/** Fields whose text counts only once it is finished, by Enter or by leaving, and found to be right. */
import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { isImeComposing } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { Input, type InputProps } from '#renderer/kit/field/Input.tsx'
import styles from './settings.module.css'

interface CommittedProps {
  value: string
  label: string
  disabled?: boolean
  /** May answer later whether the text holds: if not, the field shows again what does. */
  onCommit(text: string): void | Promise<boolean>
  onProblem?(problem: string | null): void
}

/** What counts for the text that was typed, or why nothing does. */
type Verdict = { text: string } | { problem: string }

export function CommittedInput({
  value,
  label,
  judge,
  onCommit,
  onProblem,
  ...input
}: CommittedProps & Omit<InputProps, 'value'> & { judge(typed: string): Verdict }) {
  const [pending, setPending] = useState({ of: value, text: value })
  if (pending.of !== value) setPending({ of: value, text: value })

  function show(text: string) {
    setPending({ of: value, text })
    onProblem?.(null)
  }

  async function commit() {
    const verdict = judge(pending.text.trim())
    if ('problem' in verdict) return onProblem?.(verdict.problem)
    show(verdict.text)
    if (verdict.text === value || (await onCommit(verdict.text)) !== false) return
    // Unless the person writes on.
    setPending((now) => (now.text === verdict.text ? { of: now.of, text: now.of } : now))
  }

  function hearKey(event: KeyboardEvent) {
    if (isImeComposing(event)) return
    if (event.key === 'Escape') {
      // With nothing to take back, it goes on to the window.
      if (pending.text !== value) event.preventDefault()
      show(value)
    } else if (event.key === 'Enter') {
      event.preventDefault()
      void commit()
    }
  }

  return (
    <Input
      {...input}
      className={`${fields.box} ${styles.input}`}
      aria-label={label}
      spellCheck={false}
      autoComplete="off"
      value={pending.text}
      onValueChange={show}
      onBlur={() => void commit()}
      onKeyDown={hearKey}
    />
  )
}

interface PercentInputProps extends CommittedProps {
  min: number
  max: number
  /** Takes no fractions. */
  whole?: boolean
}

export function PercentInput({ min, max, whole = false, ...props }: PercentInputProps): ReactNode {
  function judge(typed: string): Verdict {
    const digits = typed.replace(/%$/, '').trim()
    const number = digits === '' ? Number.NaN : Number(digits)
    const fits = number >= min && number <= max && (!whole || Number.isInteger(number))
    const wanted = whole ? 'settings.percent.whole' : 'settings.percent.range'
    return fits ? { text: String(number) } : { problem: translate(wanted, { min, max }) }
  }
  return <CommittedInput {...props} judge={judge} inputMode="decimal" data-percent-input="" />
}

interface ValidatedTextInputProps extends CommittedProps {
  placeholder?: string
  valid(text: string): boolean
  problem: string
}

export function ValidatedTextInput({ valid, problem, ...props }: ValidatedTextInputProps): ReactNode {
  const judge = (text: string) => (valid(text) ? { text } : { problem })
  return <CommittedInput {...props} judge={judge} autoCapitalize="off" data-text-input="" />
}
