import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import styles from './measuredList.module.css'

const WHOLE_ROWS = 5

interface MeasuredListProps {
  as?: 'ul' | 'div'
  count: number
  label?: string
  className?: string
  /** Shows all rows, however many. */
  expanded?: boolean
  children?: ReactNode
}

/** Shows five rows and half of the sixth, which tells that there are more. */
export function MeasuredList({ as: List = 'ul', count, label, className, expanded, children }: MeasuredListProps) {
  const own = useRef<HTMLUListElement & HTMLDivElement>(null)
  const isCapped = count > WHOLE_ROWS && !expanded

  // After every drawing: the first rows may be other ones now.
  useLayoutEffect(() => {
    const list = own.current
    const rows = [...(list?.children ?? [])].slice(0, WHOLE_ROWS + 1) as HTMLElement[]
    const [first, half] = [rows[0], rows[WHOLE_ROWS]]
    if (!list) return
    // Not between two drawings: laid out once without its limit, the list would forget how far it was scrolled.
    if (!isCapped || !first || !half) return void list.style.removeProperty('--visible-rows-height')
    // As they are laid out, not as they are seen: a dialog is scaled while it opens.
    const measure = () =>
      list.style.setProperty('--visible-rows-height', `${half.offsetTop + half.offsetHeight / 2 - first.offsetTop}px`)
    measure()
    const sizes = new ResizeObserver(measure)
    for (const row of rows) sizes.observe(row)
    return () => sizes.disconnect()
  })

  return (
    <List
      ref={own}
      className={joinClasses(styles.list, className)}
      aria-label={List === 'ul' || isCapped ? label : undefined}
      {...(isCapped && { 'data-measured-list': 'scroll', tabIndex: 0, role: List === 'div' ? 'region' : undefined })}
    >
      {children}
    </List>
  )
}
