import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { CheckIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './options.module.css'

/** One of the things to choose from. */
export interface PickerOption {
  value: string
  label: string
  disabled?: boolean
  /** A second line that says more. */
  detail?: string
}

export const optionClass = joinClasses(classes.action, styles.option)
export const popupClass = joinClasses(classes.overlay, classes.anchored, styles.popup)

interface OptionContentProps {
  /** The part that is there while the row is chosen. */
  indicator: (check: ReactNode) => ReactNode
  text: ReactNode
  detail?: string
}

/** A row as select and combobox draw it: the mark of the chosen one, its name, and what there is to say about it. */
export const OptionContent = ({ indicator, text, detail }: OptionContentProps) => (
  <>
    <span className={styles.check}>{indicator(<CheckIcon size={14} />)}</span>
    <span className={styles.text}>
      {text}
      {detail && <span className={styles.detail}>{detail}</span>}
    </span>
  </>
)
