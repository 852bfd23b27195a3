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
  onCommit(text: string): void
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

  function commit() {
    const verdict = judge(pending.text.trim())
    if ('problem' in verdict) return onProblem?.(verdict.problem)
    show(verdict.text)
    if (verdict.text !== value) onCommit(verdict.text)
  }

  function hearKey(event: KeyboardEvent) {
    if (isImeComposing(event)) return
    if (event.key === 'Escape') {
      // With nothing to take back, it goes on to the window.
      if (pending.text !== value) event.preventDefault()
      show(value)
    } else if (event.key === 'Enter') {
      event.preventDefault()
      commit()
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
      onBlur={commit}
      onKeyDown={hearKey}
    />
  )
}

export function PercentInput({ min, max, ...props }: CommittedProps & { min: number; max: number }): ReactNode {
  function judge(typed: string): Verdict {
    const digits = typed.replace(/%$/, '').trim()
    const number = digits === '' ? Number.NaN : Number(digits)
    const fits = number >= min && number <= max
    return fits ? { text: String(number) } : { problem: translate('settings.percent.range', { min, max }) }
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
