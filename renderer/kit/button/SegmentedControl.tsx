/*
 * Shows a few options as a toggle group with one chosen. The group works with lists, so the value
 * goes in as a list of one, and the first of what comes back goes to the caller. No choice is kept
 * here: the caller holds it and hands it in again.
 */
import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import styles from './segmented.module.css'
import { ToggleGroup, ToggleGroupItem, type ToggleGroupProps } from './toggleParts.tsx'

export interface Segment<Value extends string> {
  /**
   * It is the React key too, so no two options may share one.
   */
  value: Value
  label: ReactNode
  icon?: ReactNode
  disabled?: boolean
  /**
   * They are spread before the segment's own props, which win.
   */
  marks?: Readonly<Record<`data-${string}`, string>>
}

export interface SegmentedControlProps<Value extends string>
  extends Omit<
    ToggleGroupProps,
    'value' | 'defaultValue' | 'onValueChange' | 'multiple' | 'deselectable' | 'children'
  > {
  value: Value
  onValueChange(value: Value): void
  options: readonly Segment<Value>[]
}

/** One of a few ways to look at a thing. There is always one. */
export function SegmentedControl<Value extends string>({
  value,
  onValueChange,
  options,
  className,
  ...props
}: SegmentedControlProps<Value>): ReactNode {
  // The caller's props come first, so none can undo the settings that keep one segment chosen.
  return (
    <ToggleGroup
      {...props}
      className={joinClasses(styles.segmented, className as string | undefined)}
      value={[value]}
      deselectable={false}
      onValueChange={([next]) => next !== undefined && onValueChange(next as Value)}
    >
      {options.map(({ value: each, label, icon, disabled, marks }) => (
        <ToggleGroupItem {...marks} key={each} value={each} disabled={disabled} className={styles.segment}>
          {icon}
          {label}
        </ToggleGroupItem>
      ))}
    </ToggleGroup>
  )
}
