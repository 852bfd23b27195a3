/*
 * Shows placeholder bars to the eye and gives the label, unseen, as a status for screen readers.
 */
import type { ReactNode } from 'react'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './files.module.css'

/**
 * Each width is also its row's key, so no two may be equal.
 */
const widths = ['38%', '56%', '47%', '31%']

/** Stands where the first rows will be. */
export const LoadingRows = ({ label }: { label: string }): ReactNode => (
  <div role="status" className={styles.bones}>
    <span className={classes.unseen}>{label}</span>
    {widths.map((width) => (
      <Skeleton key={width} width={width} height={8} delay={150} />
    ))}
  </div>
)
