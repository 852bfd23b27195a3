/** What the page and its form have in common: a head that stays, and below it what scrolls. */
import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ScrollArea } from '#renderer/kit/layout/scroll/ScrollArea.tsx'
import { CollapsedSidebarRail } from '#renderer/shell/slots.ts'
import styles from './routines.module.css'

/**
 * Returns a fragment, so the header and the scroller become direct children of whatever holds the
 * sheet; that parent lays them out.
 */
export function Sheet({ head, children }: { head: ReactNode; children: ReactNode }): ReactNode {
  // Both must be true for the rail to go: with `leftOpen` true but `medium` false it is still
  // drawn.
  const hasSidebar = useLayout(({ medium, leftOpen }) => medium && leftOpen)
  return (
    <>
      <header className={joinClasses(styles.breadth, styles.head)}>
        {!hasSidebar && <CollapsedSidebarRail />}
        {head}
      </header>
      <ScrollArea className={styles.scroller} viewportLabel={translate('routines.title')}>
        <div className={joinClasses(styles.breadth, styles.sheet)}>{children}</div>
      </ScrollArea>
    </>
  )
}
