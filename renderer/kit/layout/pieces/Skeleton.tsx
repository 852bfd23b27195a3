import { type CSSProperties, type ReactNode, useEffect, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import styles from './skeleton.module.css'

/** False until the time is over, so that what loads quickly never flashes a placeholder. Then it stays true. */
export function useDelayedShow(delay: number): boolean {
  const [elapsed, setElapsed] = useState(delay <= 0)
  useEffect(() => {
    if (elapsed) return
    const timer = setTimeout(() => setElapsed(true), Math.max(0, delay))
    return () => clearTimeout(timer)
  }, [delay, elapsed])
  return elapsed || delay <= 0
}

export interface SkeletonProps {
  shape?: 'rect' | 'text' | 'circle'
  /** Of a text; the last of several is shorter. */
  lines?: number
  width?: CSSProperties['width']
  height?: CSSProperties['height']
  /** In ms. */
  delay?: number
  pulse?: boolean
  className?: string
}

/** Stands where something will be, in its shape. Whoever shows it says to a screen reader what is loading. */
export function Skeleton({
  shape = 'rect',
  lines = 1,
  width,
  height,
  delay = 300,
  pulse = true,
  className,
}: SkeletonProps): ReactNode {
  const shown = useDelayedShow(delay)
  const states = { 'data-shown': shown ? '' : undefined, 'data-pulse': pulse ? '' : undefined }
  if (shape === 'text') {
    return (
      <span aria-hidden className={joinClasses(styles.lines, className)} style={{ width }}>
        {Array.from({ length: lines }, (_, line) => {
          const isShort = lines > 1 && line === lines - 1
          const style = isShort ? { width: '62%' } : undefined
          // biome-ignore lint/suspicious/noArrayIndexKey: lines are alike
          return <span key={line} {...states} className={styles.bone} style={style} />
        })}
      </span>
    )
  }
  return (
    <span
      aria-hidden
      {...states}
      data-shape={shape}
      className={joinClasses(styles.bone, className)}
      style={{ width, height: height ?? (shape === 'circle' ? width : undefined) }}
    />
  )
}
