/** The bar above the middle of the window: where one is, then what belongs to it. */
import type { ReactNode } from 'react'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PanelRightIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsedSidebarRail, RightPanelSlot } from '#renderer/shell/slots.ts'
import { askForTabFocus } from '#renderer/shell/stores/tabFocus.ts'
import styles from './header.module.css'

export function HeaderBar({ title, children }: { title?: ReactNode; children?: ReactNode }): ReactNode {
  // Both must hold: in a window that isn't medium, leftOpen alone doesn't count as a sidebar, and
  // the rail is still drawn.
  const hasSidebar = useLayout(({ medium, leftOpen }) => medium && leftOpen)
  return (
    <header className={styles.bar}>
      {!hasSidebar && (
        <div className={styles.rail}>
          <CollapsedSidebarRail />
        </div>
      )}
      <div className={styles.title}>{title}</div>
      {children}
      <ShowPanelButton />
    </header>
  )
}

/**
 * The button is there only while the panel is closed and something fills its slot. Opening the
 * panel therefore removes the button that was pressed.
 */
function ShowPanelButton(): ReactNode {
  useLocale()
  const isOpen = useLayout(({ rightOpen }) => rightOpen)
  const setRight = useLayout(({ setRight }) => setRight)
  if (isOpen || !isFilled(RightPanelSlot)) return null

  function show() {
    // The focus is asked for before the panel opens, so the request is already in place when the
    // panel is drawn.
    askForTabFocus()
    setRight(true)
  }
  return (
    <IconButton label={translate('layout.show_panel')} icon={<PanelRightIcon />} data-show-panel="" onClick={show} />
  )
}
