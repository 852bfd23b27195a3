/** How many lines a change adds and removes: as figures, and as two short bars. */
import type { ReactNode } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './diffCounts.module.css'

export interface LineCounts {
  /** Null where nobody has counted. */
  added: number | null
  removed: number | null
}

export function DiffCounts({ added, removed }: LineCounts): ReactNode {
  useLocale()
  if (!added && !removed) return null
  const figures = { added: formatNumber(added ?? 0), removed: formatNumber(removed ?? 0) }
  return (
    <span className={styles.counts} data-diff-counts="">
      <span className={classes.unseen}>{translate('changes.lines', figures)}</span>
      <span aria-hidden data-count="added">
        {added ? `+${figures.added}` : ''}
      </span>
      <span aria-hidden data-count="removed">
        {removed ? `−${figures.removed}` : ''}
      </span>
    </span>
  )
}

/** In percent. Either side stays visible beside a far larger one. */
export function diffMeterShares(
  added: number | null,
  removed: number | null,
): { added: number; removed: number } | null {
  const [a, r] = [Math.max(0, added ?? 0), Math.max(0, removed ?? 0)]
  if (a + r === 0) return null
  const share = a === 0 ? 0 : r === 0 ? 100 : Math.min(84, Math.max(16, Math.round((a / (a + r)) * 100)))
  return { added: share, removed: 100 - share }
}

/** Says nothing that the figures beside it don't. */
export function DiffMeter({ added, removed }: LineCounts): ReactNode {
  const shares = diffMeterShares(added, removed)
  if (!shares) return null
  return (
    <span aria-hidden className={styles.meter} data-diff-meter="">
      {shares.added > 0 && <i style={{ flexGrow: shares.added }} data-count="added" />}
      {shares.removed > 0 && <i style={{ flexGrow: shares.removed }} data-count="removed" />}
    </span>
  )
}
