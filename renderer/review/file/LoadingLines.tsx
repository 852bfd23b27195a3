import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './file.module.css'

/** Stands where the lines will be. */
export const LoadingLines = (): ReactNode => (
  <div role="status" className={styles.loading}>
    <span className={classes.unseen}>{translate('composer.menu_loading')}</span>
    <Skeleton shape="text" lines={5} delay={150} />
  </div>
)
