import { type ReactNode, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { BlockedIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './progress.module.css'
import {
  MeterIndicator,
  MeterLabel,
  MeterRoot,
  MeterTrack,
  MeterValue,
  ProgressIndicator,
  ProgressLabel,
  ProgressRoot,
  ProgressTrack,
} from './progressParts.tsx'
import { clamp } from './stepGrid.ts'

/** What is no number (none of none) fills nothing: the browser would drop such a scale and show a full bar. */
function fillOf(value: number, min: number, max: number): number {
  if (!Number.isFinite(value)) return 0
  return max > min ? clamp((value - min) / (max - min), 0, 1) : value >= max ? 1 : 0
}

export interface MeterProps {
  value: number
  min?: number
  max?: number
  label: ReactNode
  /** In place of the percentage: "3 of 5 seats". */
  valueText?: string
  tone?: 'default' | 'live' | 'warning' | 'danger'
  className?: string
}

/** How much of a known amount is used. */
export function Meter({
  value,
  min = 0,
  max = 100,
  label,
  valueText,
  tone = 'default',
  className,
}: MeterProps): ReactNode {
  return (
    <MeterRoot
      {...{ value, min, max }}
      getValueLabel={valueText === undefined ? undefined : () => valueText}
      data-tone={tone}
      className={joinClasses(styles.root, className)}
    >
      <span className={styles.head}>
        <MeterLabel>{label}</MeterLabel>
        {valueText === undefined ? (
          <MeterValue className={styles.value} />
        ) : (
          <span className={styles.value}>{valueText}</span>
        )}
      </span>
      <MeterTrack className={styles.track}>
        <MeterIndicator className={styles.fill} style={{ transform: `scaleX(${fillOf(value, min, max)})` }} />
      </MeterTrack>
    </MeterRoot>
  )
}

const QUARTERS = [0.25, 0.5, 0.75, 1]

/** Says where it stands only now and then: at each milestone, and when it is held up. */
function useMilestones(fraction: number, milestones: readonly number[], blocked: boolean, text: string | undefined) {
  const passed = milestones.filter((each) => fraction >= each).length
  const [seen, setSeen] = useState({ passed, blocked })
  const [spoken, setSpoken] = useState('')
  if (seen.passed !== passed || seen.blocked !== blocked) {
    setSeen({ passed, blocked })
    if (passed > seen.passed || (blocked && !seen.blocked)) setSpoken(text ?? '')
  }
  return spoken
}

export interface ProgressBarProps {
  /** Absent while nobody knows. */
  value?: number | null
  max?: number
  label: ReactNode
  /** Only a screen reader needs its words: others read them beside it. */
  labelHidden?: boolean
  valueText?: string
  size?: 'default' | 'small'
  /** It can't go on by itself. */
  blocked?: boolean
  /** The parts of the whole at which a screen reader hears of it. */
  milestones?: readonly number[]
  className?: string
}

export function ProgressBar({
  value,
  max = 100,
  label,
  labelHidden = false,
  valueText,
  size = 'default',
  blocked = false,
  milestones = QUARTERS,
  className,
}: ProgressBarProps): ReactNode {
  const isKnown = value !== undefined && value !== null
  const fraction = isKnown && max > 0 ? fillOf(value, 0, max) : 0
  const spoken = useMilestones(fraction, milestones, blocked, valueText)
  return (
    <ProgressRoot
      {...{ value, max }}
      getValueLabel={() => valueText}
      data-size={size}
      data-blocked={blocked ? '' : undefined}
      className={joinClasses(styles.root, className)}
    >
      <span className={labelHidden ? classes.unseen : styles.head}>
        <ProgressLabel>{label}</ProgressLabel>
        <span aria-hidden className={styles.value}>
          {blocked && <BlockedIcon size={12} />}
          {valueText}
        </span>
      </span>
      <ProgressTrack className={styles.track}>
        <ProgressIndicator className={styles.fill} style={isKnown ? { transform: `scaleX(${fraction})` } : undefined} />
      </ProgressTrack>
      <span className={classes.unseen} aria-live="polite">
        {spoken}
      </span>
    </ProgressRoot>
  )
}
