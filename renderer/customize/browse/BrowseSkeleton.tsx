/*
 * Placeholder rows stand in for plugins that are still loading, and the whole block is announced
 * as one busy status. The general version takes a row count and a mark size; the browse list has
 * its own short form of it.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import styles from './browse.module.css'

interface RowsSkeletonProps {
  rows?: number
  /** Of the marks, in px. */
  size?: number
}

/** Rows of plugins that are still to come. */
export const PluginRowsSkeleton = ({ rows = 3, size = 48 }: RowsSkeletonProps): ReactNode => (
  <div role="status" aria-busy aria-label={translate('composer.menu_loading')} className={styles.coming}>
    {Array.from({ length: rows }, (_, row) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they are alike
      <div key={row}>
        <Skeleton width={size} height={size} delay={0} />
        <span>
          <Skeleton shape="text" width={row % 2 ? '32%' : '40%'} delay={0} />
          <Skeleton shape="text" width={row % 2 ? '52%' : '64%'} delay={0} />
        </span>
      </div>
    ))}
  </div>
)

/**
 * CandidateRow draws its marks at 32 px too, so they keep their size when the offers replace the
 * placeholders.
 */
export const BrowseSkeleton = (): ReactNode => <PluginRowsSkeleton size={32} />
