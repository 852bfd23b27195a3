import type { ReactNode } from 'react'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import styles from './view.module.css'

/** A message and its reply, while the real ones are being read. */
export const TranscriptSkeleton = (): ReactNode => (
  <div className={styles.skeleton} aria-busy="true" data-conversation-loading="">
    <Skeleton className={styles.skeletonMessage} />
    <Skeleton shape="text" lines={4} />
  </div>
)
