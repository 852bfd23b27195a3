/** The rows of the dialog's lists, and how one goes through them by keys. */
import { type ComponentPropsWithRef, type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ChevronRightIcon, type Icon } from '#renderer/kit/icons/icons.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import styles from './connect.module.css'

interface RowProps extends Omit<ComponentPropsWithRef<'button'>, 'name'> {
  mark?: ReactNode
  name: ReactNode
  /** Below the name. */
  line?: ReactNode
  end?: ReactNode
  /** It can be reached, and says why nothing happens. */
  unavailable?: boolean
}

export const Row = ({ mark, name, line, end, unavailable, onClick, className, ...props }: RowProps): ReactNode => (
  <button
    type="button"
    data-row=""
    data-ring="inside"
    data-plain={mark ? undefined : ''}
    aria-disabled={unavailable || undefined}
    {...props}
    className={joinClasses(styles.row, className)}
    onClick={unavailable ? undefined : onClick}
  >
    {mark}
    <span className="cut">
      {name}
      {line && <small className="cut">{line}</small>}
    </span>
    <span className={styles.end}>{end}</span>
  </button>
)

/** Stands where others have their logo. */
export const Glyph = ({ icon: Icon }: { icon: Icon }): ReactNode => (
  <span aria-hidden className={styles.glyph}>
    <Icon size={14} />
  </span>
)

export const Onward = (): ReactNode => <ChevronRightIcon size={14} />

export const ConnectedTick = (): ReactNode => <StatusLine markOnly state="ready" word={translate('connect.set_up')} />

/** For the element around a list and the field that searches it. */
export function moveRowFocus(event: KeyboardEvent<HTMLElement>): void {
  const { key, target, currentTarget } = event
  const isField = target instanceof HTMLInputElement
  if (!['ArrowDown', 'ArrowUp', 'Home', 'End'].includes(key) || event.defaultPrevented) return
  if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
  // There these keys move the caret.
  if (isField && (key === 'Home' || key === 'End')) return
  if ((target as Element).closest('[data-fleet-pool]')) return
  const rows = [...currentTarget.querySelectorAll<HTMLElement>('[data-row]:not([aria-disabled="true"])')]
  if (rows.length === 0) return
  event.preventDefault()
  const last = rows.length - 1
  const at = rows.findIndex((row) => row.contains(target as Element))
  const step = key === 'ArrowDown' ? 1 : -1
  const next = key === 'Home' ? 0 : key === 'End' ? last : at < 0 ? 0 : Math.min(last, Math.max(0, at + step))
  rows[next]?.focus()
}

/** A list stays as high as it was before the search: its rows come and go, the dialog stays. */
export function useKeptHeight(isSearching: boolean) {
  const list = useRef<HTMLDivElement>(null)
  const height = useRef(0)
  useLayoutEffect(() => {
    const element = list.current
    if (!element) return
    if (!isSearching) {
      element.style.minHeight = ''
      height.current = element.offsetHeight
    } else element.style.minHeight = `${height.current}px`
  })
  return list
}
