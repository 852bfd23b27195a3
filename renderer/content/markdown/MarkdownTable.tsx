import { type ReactNode, useLayoutEffect, useRef } from 'react'
import type { Direction } from './direction.ts'
import markdownStyles from './markdown.module.css'

export interface MarkdownTableProps {
  /** The columns keep the widths that they have now. */
  holdsColumns: boolean
  dir: Direction | undefined
  children: ReactNode
}

/**
 * For each row that a table gains, the browser measures all its cells again. With the columns held, a row is laid out
 * alone, and those that are being read stand still.
 */
export function MarkdownTable({ holdsColumns, dir, children }: MarkdownTableProps): ReactNode {
  const ref = useRef<HTMLTableElement>(null)

  useLayoutEffect(() => {
    const table = ref.current
    const room = holdsColumns && table?.parentElement?.getBoundingClientRect().width
    if (!table || !room) return
    const shares = [...(table.rows[0]?.cells ?? [])].map((cell) => cell.getBoundingClientRect().width / room)
    table.style.setProperty('--columns', shares.map((share) => `${100 * share}%`).join(' '))
    table.toggleAttribute('data-held', true)
    return () => table.removeAttribute('data-held')
  }, [holdsColumns])

  return (
    <div className={markdownStyles.tableFrame}>
      <table ref={ref} dir={dir}>
        {children}
      </table>
    </div>
  )
}
