import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import styles from './dialog.module.css'

interface DialogScrollBodyProps {
  /** The id of the title: a screen reader calls the region so while there is one. */
  labelledBy: string
  children?: ReactNode
}

/** The part of a dialog that scrolls when it is long, by keyboard too. */
export function DialogScrollBody({ labelledBy, children }: DialogScrollBodyProps) {
  const body = useRef<HTMLDivElement>(null)
  const [scrolls, setScrolls] = useState(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: other children are other elements to watch
  useLayoutEffect(() => {
    const el = body.current!
    const measure = () => setScrolls(el.scrollHeight > el.clientHeight + 1)
    const sizes = new ResizeObserver(measure)
    for (const each of [el, ...el.children]) sizes.observe(each)
    measure()
    return () => sizes.disconnect()
  }, [children])

  const region = {
    tabIndex: 0,
    role: 'region',
    'aria-labelledby': labelledBy,
    'data-scrolls': '',
    'data-ring': 'inside',
  }
  return (
    <div ref={body} className={`scroll ${styles.body}`} {...(scrolls && region)}>
      {children}
    </div>
  )
}

const LINE = 40
const PAGE = 0.9

/** The dialog itself has the focus at first: its keys scroll the text. */
export function scrollDialogBody(event: KeyboardEvent<HTMLElement>): void {
  const { currentTarget: content, target, key } = event
  const body = content.querySelector('[data-scrolls]')
  if (target !== content || !body || event.altKey || event.ctrlKey || event.metaKey) return
  const { scrollTop, scrollHeight, clientHeight } = body
  const page = PAGE * clientHeight
  const deltas: Record<string, number> = {
    ArrowDown: LINE,
    ArrowUp: -LINE,
    PageDown: page,
    PageUp: -page,
    ' ': event.shiftKey ? -page : page,
    Home: -scrollTop,
    End: scrollHeight,
  }
  const delta = deltas[key]
  if (delta === undefined) return
  event.preventDefault()
  body.scrollTop = Math.max(0, Math.min(scrollHeight, scrollTop + delta))
}
