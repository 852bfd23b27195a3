/*
 * Draws what stands in for content of the dialog that isn't there: an alert with a retry when
 * something has failed, and placeholder rows while something is read. Problem sits in a Step, so
 * its marked retry button can take a focus that was lost; ConnectLoading takes no focus.
 */
import type { ReactNode } from 'react'
import styles from '#renderer/connect/connect.module.css'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { WarningIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { Step } from './Step.tsx'

interface ProblemProps {
  text: string
  /**
   * Runs from the button with data-autofocus, which firstFocus looks for before inputs and rows.
   */
  onRetry(): void
  /** Another way out, before the button that tries again. */
  children?: ReactNode
}

/** What has failed, and trying it again. */
export const Problem = ({ text, onRetry, children }: ProblemProps): ReactNode => (
  <Step>
    <p role="alert" className={styles.line}>
      <WarningIcon size={16} />
      {text}
    </p>
    <div className={styles.actions}>
      {children}
      <Button variant="primary" data-autofocus="" onClick={onRetry}>
        {translate('action.try_again')}
      </Button>
    </div>
  </Step>
)

interface ConnectLoadingProps {
  word: string
  /**
   * Three unless given. Text widths alternate by index, so three rows get 48%, 36% and 48%.
   */
  rows?: number
}

/** Stands in the shape of the list that comes. */
export const ConnectLoading = ({ word, rows = 3 }: ConnectLoadingProps): ReactNode => (
  <div role="status" aria-busy className={styles.waiting} data-connect-loading="">
    <StatusLine state="running" word={word} />
    {Array.from({ length: rows }, (_, row) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: placeholders are alike
      <span key={row} className={styles.row}>
        <Skeleton width={24} height={24} />
        <Skeleton shape="text" width={row % 2 ? '36%' : '48%'} />
      </span>
    ))}
  </div>
)
