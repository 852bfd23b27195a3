/*
 * Three small pieces for account views: a way to hand on focus inside a dialog, a refresh button
 * that also serves as the retry, and placeholders for rows still to come. None holds state; props
 * decide what they show.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import styles from './account.module.css'

/** For what a dialog offers only until it is done. */
export const handsFocusToDialog = handsFocusWithin('[role="dialog"]')

interface RefreshButtonProps {
  loading: boolean
  /** There is nothing to see. */
  failed: boolean
  disabled: boolean
  onPress(): void
}

/**
 * Stays focusable while disabled, so a press that turns it off doesn't lose the keyboard's place.
 * `loading` alone doesn't stop presses; that takes `disabled`.
 */
export const RefreshButton = ({ loading, failed, disabled, onPress }: RefreshButtonProps): ReactNode => (
  <IconButton
    className={styles.refresh}
    label={translate(failed ? 'action.try_again' : 'integrate.refresh')}
    icon={<RefreshIcon className={loading ? styles.turning : undefined} />}
    aria-busy={loading || undefined}
    focusableWhenDisabled
    disabled={disabled}
    onClick={onPress}
  />
)

/**
 * One status names the whole wait. A `count` of 3 gives three placeholders of equal height.
 */
export const Coming = ({ height, count }: { height: number; count: number }): ReactNode => (
  <div role="status" aria-busy aria-label={translate('composer.menu_loading')} className={styles.coming}>
    {Array.from({ length: count }, (_, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: none moves
      <Skeleton key={at} height={height} delay={150} />
    ))}
  </div>
)
