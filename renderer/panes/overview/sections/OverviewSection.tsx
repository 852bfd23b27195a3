/** One block of the overview: a heading that opens its body, or leads to a fuller view, or just stands there. */
import { createContext, type ReactNode, use, useEffect, useId, useState } from 'react'
import { ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import styles from './sections.module.css'

interface Folding {
  opened: Readonly<Record<string, boolean>>
  toggle(id: string, open: boolean): void
}

const FoldingContext = createContext<Folding>({ opened: {}, toggle() {} })

/** Remembers what the person has opened and closed, also while a section is away. */
export function OverviewSections({ children }: { children: ReactNode }): ReactNode {
  const [opened, setOpened] = useState<Folding['opened']>({})
  const toggle = (id: string, open: boolean) => setOpened((before) => ({ ...before, [id]: open }))
  return <FoldingContext value={{ opened, toggle }}>{children}</FoldingContext>
}

interface OverviewSectionProps {
  id: string
  title: string
  count?: number
  /** On the line of the heading. */
  aside?: ReactNode
  /** While it is folded, in place of that. */
  asideFolded?: ReactNode
  /** Without: it can't be folded. */
  startsOpen?: boolean
  /** Something in it is asked for: that opens it, as the person would. */
  sought?: boolean
  /** Leads to the fuller view. */
  onOpenPane?: (() => void) | null | undefined
  children?: ReactNode
}

export function OverviewSection({
  id,
  title,
  count = 0,
  aside,
  asideFolded = aside,
  startsOpen,
  sought = false,
  onOpenPane,
  children,
}: OverviewSectionProps): ReactNode {
  const { opened, toggle } = use(FoldingContext)
  const [heading, body] = [useId(), useId()]
  const canFold = startsOpen !== undefined
  const isOpen = canFold ? (opened[id] ?? startsOpen) : true
  useEffect(() => {
    if (sought && !isOpen) toggle(id, true)
  }, [sought, isOpen, toggle, id])
  const press = canFold ? () => toggle(id, !isOpen) : onOpenPane
  const shownAside = isOpen ? aside : asideFolded
  const words = (
    <>
      <span className="cut">{title}</span>
      {count > 0 && <span className={styles.count}>{formatNumber(count)}</span>}
      {press && <ChevronRightIcon size={14} className={styles.chevron} />}
    </>
  )
  return (
    <section id={`overview-${id}`} aria-labelledby={heading} data-overview-section={id} className={styles.section}>
      <div className={styles.head}>
        <h2 id={heading}>
          {press ? (
            <button
              type="button"
              className={styles.opener}
              aria-expanded={canFold ? isOpen : undefined}
              aria-controls={canFold && isOpen ? body : undefined}
              onClick={press}
            >
              {words}
            </button>
          ) : (
            words
          )}
        </h2>
        {shownAside && <span className={styles.aside}>{shownAside}</span>}
      </div>
      {isOpen && children && (
        <div id={body} className={styles.body}>
          {children}
        </div>
      )}
    </section>
  )
}
