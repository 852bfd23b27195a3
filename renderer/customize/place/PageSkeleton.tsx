import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import styles from './place.module.css'

/** While the page itself is still to be fetched. */
export const PageSkeleton = (): ReactNode => (
  <div role="status" aria-busy aria-label={translate('ui.loading')} className={styles.coming}>
    {[0, 1, 2].map((row) => (
      <Skeleton key={row} height={44} />
    ))}
  </div>
)
