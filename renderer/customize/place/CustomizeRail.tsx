/** The ways to the pages, in the sidebar's place. */
import type { ReactNode } from 'react'
import { useHost, useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ArrowLeftIcon } from '#renderer/kit/icons/icons.ts'
import { closeCustomize, showCustomizePage, useCustomizeOverlay } from '#renderer/shell/stores/customize.ts'
import { dividers } from '#renderer/shell/stores/elements.ts'
import { SidebarFooter } from '#renderer/sidebar/frame/SidebarFooter.tsx'
import { SidebarNavButton } from '#renderer/sidebar/frame/SidebarNavButton.tsx'
import { sessionRowStyles } from '#renderer/sidebar/styles.ts'
import { customizePageHere, groupsHere } from './groups.ts'
import { NeedsYouButton } from './NeedsYouButton.tsx'
import styles from './rail.module.css'

export function CustomizeRail(): ReactNode {
  useLocale()
  // Put through the same function as in Customize, so that the rail marks the page that is really
  // drawn, even before the store has been corrected.
  const page = customizePageHere(useCustomizeOverlay(({ page }) => page))
  const medium = useLayout(({ medium }) => medium)
  const setLeft = useLayout(({ setLeft }) => setLeft)
  const person = useHost(({ state }) => state.account.person)
  // A drawer would cover what was asked for.
  const onNavigate = () => {
    // Without medium, the left side is closed on the way to a page. With medium it stays, since it
    // then takes no room from the page.
    if (!medium) setLeft(false)
  }
  // The buttons stand for groups, not for single pages, and the two entries at the foot share
  // onNavigate with them, so each of these ways closes the drawer. The button at the head leaves
  // the place altogether and doesn't touch the left side.
  return (
    <nav
      className={sessionRowStyles.sidebar}
      aria-label={translate('customize.title')}
      aria-owns={medium ? dividers.left : undefined}
      data-customize-rail=""
    >
      <div className={styles.head}>
        <button
          type="button"
          className={styles.leave}
          aria-description={translate('customize.back')}
          onClick={() => closeCustomize()}
          data-ring="inside"
          data-customize-back=""
        >
          <ArrowLeftIcon />
          {translate('customize.title')}
        </button>
        <kbd aria-hidden className="key" data-cap="">
          Esc
        </kbd>
      </div>
      {groupsHere().map(({ id, label, icon: Icon, pages }) => {
        // True for whichever page of the group is open, so the button stays marked while one moves
        // between the tabs.
        const current = pages.includes(page)
        return (
          <SidebarNavButton
            key={id}
            icon={<Icon />}
            label={translate(label)}
            current={current}
            data-customize-page={id}
            onClick={() => {
              onNavigate()
              // Pressing the current group asks for the page already open, so a person on its
              // second tab stays there and, without medium, merely sees the drawer close. Another
              // group opens at its first page; the assertion relies on groups having at least one.
              showCustomizePage(current ? page : pages[0]!)
            }}
          />
        )
      })}
      <div className={styles.foot}>
        <NeedsYouButton className={styles.waiting!} onNavigate={onNavigate} />
        <SidebarFooter person={person} onNavigate={onNavigate} />
      </div>
    </nav>
  )
}
