import { type ReactNode, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import styles from './count.module.css'

/** "7", or "99+" where nobody needs to know how many more. */
export const formatCount = (count: number, max = 99): string =>
  count > max ? translate('ui.count.over', { n: formatNumber(max) }) : formatNumber(count)

export interface CountTickerProps {
  value: number
  max?: number
  className?: string
}

/** A count that moves the way it changes. Nothing at zero. Whoever shows it also says it to a screen reader. */
export function CountTicker({ value, max = 99, className }: CountTickerProps): ReactNode {
  useLocale()
  const [seen, setSeen] = useState<{ value: number; tick?: 'up' | 'down' }>({ value })
  if (!Object.is(seen.value, value)) setSeen({ value, tick: value > seen.value ? 'up' : 'down' })
  if (!(value > 0)) return null
  const text = formatCount(value, max)
  return (
    <span aria-hidden className={joinClasses(styles.count, className)}>
      <span key={text} data-tick={seen.tick} className={styles.digit}>
        {text}
      </span>
    </span>
  )
}
