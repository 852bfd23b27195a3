/*
 * Shows a failure message with a warning sign, and a retry button when the caller gives a handler;
 * without a message it draws nothing.
 */
import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, type ButtonProps } from '#renderer/kit/button/Buttons.tsx'
import { WarningIcon } from '#renderer/kit/icons/icons.ts'
import styles from './notices.module.css'

interface ProblemLineProps extends ComponentProps<'div'> {
  message: string | null | undefined
  onRetry?: (() => void) | null | undefined
  /**
   * Spread before `onClick`, so a click handler in here is replaced by the one that calls
   * `onRetry`.
   */
  retryProps?: ButtonProps & Record<`data-${string}`, string>
}

/** Why what the person did on a card came to nothing, said on that card. */
export function ProblemLine({ message, onRetry, retryProps, ...props }: ProblemLineProps): ReactNode {
  if (!message) return null
  const retry = (event: MouseEvent) => {
    // Keeps a click handler on the card around from answering the same click.
    event.stopPropagation()
    onRetry?.()
  }
  return (
    <div {...props} className={styles.problem}>
      <WarningIcon size={14} />
      <p role="alert">{message}</p>
      {onRetry && (
        <Button variant="ghost" data-size="compact" {...retryProps} onClick={retry}>
          {translate('action.try_again')}
        </Button>
      )}
    </div>
  )
}
