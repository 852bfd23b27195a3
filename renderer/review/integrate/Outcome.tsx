/** How a step has ended, with what a program said about it. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ErrorIcon, SuccessIcon } from '#renderer/kit/icons/icons.ts'
import type { IntegrateOutcome } from '#renderer/review/integrateActions/site.ts'
import styles from './integrate.module.css'
import type { Steps } from './useSteps.ts'

/**
 * The detail of a program is left out when empty and otherwise keeps its line breaks. The button
 * that hands a conflict to the agent needs both a conflict in the outcome and `steps.canAsk`; it
 * is disabled while a step is busy.
 */
export function Outcome({ steps, outcome }: { steps: Steps; outcome: IntegrateOutcome }): ReactNode {
  const { text, detail, conflict, tone } = outcome
  // A problem is an alert, which screen readers announce at once. Any other tone is a status,
  // which waits for a pause in what they are reading.
  const isProblem = tone === 'problem'
  const Mark = isProblem ? ErrorIcon : SuccessIcon
  return (
    <div className={styles.told} role={isProblem ? 'alert' : 'status'} data-tone={tone}>
      <Mark size={16} />
      <div>
        <p>{text}</p>
        {detail && (
          // biome-ignore lint/a11y/noNoninteractiveTabindex: it is scrolled by keys too
          <pre tabIndex={0} className="scroll">
            {detail}
          </pre>
        )}
        {conflict && steps.canAsk && (
          <Button
            data-size="compact"
            loading={steps.isSending}
            disabled={steps.isBusy}
            onClick={() => void steps.askAgent()}
          >
            {translate('integrate.ask_resolve_conflicts')}
          </Button>
        )}
      </div>
    </div>
  )
}
