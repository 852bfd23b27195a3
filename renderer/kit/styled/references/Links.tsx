import type { MouseEvent, ReactNode } from 'react'
import { classes } from '#renderer/kit/styled/classes.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { isPlainLeftClick, safeExternalHref, safeInternalHref } from './addresses.ts'
import styles from './references.module.css'

/** The person's plain click is the page's affair; with a modifier it stays the browser's. */
function takeOver(open: (() => void) | undefined) {
  if (!open) return undefined
  return (event: MouseEvent) => {
    if (event.defaultPrevented || !isPlainLeftClick(event)) return
    event.preventDefault()
    open()
  }
}

export interface ExternalLinkProps {
  href?: string | null
  /** Opens the address, in place of the browser. */
  onOpen?(href: string): void
  /** What a screen reader says. */
  label?: string
  className?: string
  children?: ReactNode
}

/** Leads out of the application. An address that isn't safe is no link. */
export function ExternalLink({ href, onOpen, label, className, children }: ExternalLinkProps): ReactNode {
  const safe = safeExternalHref(href)
  if (!safe) {
    return (
      <span className={className}>
        {label ? <span className={joinClasses(classes.unseen, styles.label)}>{label}</span> : null}
        <span aria-hidden>{children}</span>
      </span>
    )
  }
  return (
    <a
      href={safe}
      target="_blank"
      rel="noopener noreferrer"
      aria-label={label}
      className={className}
      onClick={takeOver(onOpen && (() => onOpen(safe)))}
    >
      {children}
    </a>
  )
}

export interface InternalLinkProps {
  href?: string | null
  onOpen?(): void
  className?: string
  id?: string
  children?: ReactNode
}

/** Leads to another place in the application: a link where there is an address, else a button. */
export function InternalLink({ href, onOpen, className, id, children }: InternalLinkProps): ReactNode {
  const safe = safeInternalHref(href)
  const common = { id, className, children }
  if (safe) return <a {...common} href={safe} onClick={takeOver(onOpen && (() => onOpen()))} />
  return onOpen ? <button {...common} type="button" onClick={() => onOpen()} /> : <span {...common} />
}
