/*
 * Turns the counts and the duration of a turn into one button, which says the same facts twice: in
 * visible pieces and in one accessible name. It holds no state of its own. `open` comes from the
 * parent, and both the click and the context menu share one `toggle`, which only reports the
 * wanted state through `onToggle`.
 */
import { memo, type ReactNode } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { ActionContextMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { Chevron } from './pieces.tsx'
import styles from './tools.module.css'

export interface WorkLineProps {
  turnId: string
  open: boolean
  /** How long the turn took, in words. */
  took: string | null
  steps: number
  blocked: number
  failed: number
  /** Of the steps, one a line. */
  labels: string
  /**
   * Gets the state that is asked for, not the present one: a click on a folded line passes true.
   */
  onToggle(turnId: string, open: boolean): void
}

/** The steps of a finished turn, folded to one line. */
export const WorkLine = memo(function WorkLine(props: WorkLineProps): ReactNode {
  const { turnId, open, took, steps, blocked, failed, labels, onToggle } = props
  useLocale()
  const stepCount = translatePlural('transcript.step_count', steps)
  // Without a duration the step count moves up to be the main text, and the separate count after
  // it is left out, so it isn't said twice.
  const main = took ? translate('transcript.worked_for', { time: took }) : stepCount
  // False at zero, which both the name's filter and the drawing skip.
  const errors = failed > 0 && translatePlural('transcript.error_count', failed)
  const refusals = blocked > 0 && translatePlural('transcript.blocked_count', blocked)
  // With "5 s", 3 steps, 1 failed and 2 blocked this gives "Worked for 5 s, 3 steps, 1 failed, 2
  // blocked"; with no duration and no trouble, just "3 steps".
  const name = [main, took && stepCount, errors, refusals].filter(Boolean).join(', ')
  const toggle = () => onToggle(turnId, !open)
  const menuTarget = () =>
    ({ kind: 'tools', text: redactCredentials(labels), output: null, command: false, open, toggle }) as const

  return (
    <section className={styles.card} data-tools-card="" data-turn-work={turnId}>
      <ActionContextMenu target={menuTarget} name={name}>
        <button
          type="button"
          className={styles.step}
          aria-label={name}
          aria-expanded={open}
          data-work-line=""
          onClick={toggle}
        >
          <span className={styles.label}>{main}</span>
          {took && (
            <span className={styles.meta} data-work-steps="">
              · {stepCount}
            </span>
          )}
          {errors && <StatusLine state="blocked" word={errors} size={12} />}
          {refusals && (
            <span className={styles.meta} data-work-blocked="">
              {refusals}
            </span>
          )}
          <Chevron />
        </button>
      </ActionContextMenu>
    </section>
  )
})
