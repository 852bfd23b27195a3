/*
 * Renders a card with a recap, then a question with its answer buttons, then whatever children the
 * caller passes. It keeps no choice of its own: a click goes straight to that answer's `onSelect`.
 */
import { type ReactNode, useId } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, type ButtonProps } from '#renderer/kit/button/Buttons.tsx'
import styles from './plan.module.css'

interface NextStepAnswer {
  /**
   * Also the React key of its button, so the answers to one question need different labels.
   */
  label: string
  onSelect(): void
  variant?: ButtonProps['variant']
  disabled?: boolean
}

interface NextStepProps {
  /** What was done. */
  recap: string
  question?: string
  /** Up to three. */
  answers?: readonly NextStepAnswer[]
  /** In place of answers: choices of the caller's. */
  children?: ReactNode
}

export function NextStep({ recap, question, answers = [], children }: NextStepProps): ReactNode {
  useLocale()
  const id = useId()
  // Without a question no answers appear, even if some are passed, since the group takes its
  // accessible name from the question. Of five answers the last two are dropped, and the first is
  // primary unless it names a variant.
  const shown = question ? answers.slice(0, 3) : []
  return (
    <section aria-label={translate('sessions.next_step')} className={`card ${styles.next}`} data-next-step="">
      <p dir="auto">{recap}</p>
      {shown.length > 0 && (
        // biome-ignore lint/a11y/useSemanticElements: these are no fields of a form
        <div role="group" aria-labelledby={id} className={styles.choices}>
          <p id={id} dir="auto" className={styles.caption}>
            {question}
          </p>
          {shown.map(({ label, onSelect, variant, disabled = false }, at) => (
            <Button
              key={label}
              variant={variant ?? (at === 0 ? 'primary' : 'glass')}
              {...{ disabled }}
              onClick={onSelect}
            >
              {label}
            </Button>
          ))}
        </div>
      )}
      {children}
    </section>
  )
}
