/** The left column: the way to a new conversation, to places, and to every conversation there is. */
import { useCallback } from 'react'
import { useApp, useHost, useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PanelLeftIcon, PlusIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import { useCustomizeOverlay } from '#renderer/shell/stores/customize.ts'
import { dividers } from '#renderer/shell/stores/elements.ts'
import { setPaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { SessionList } from '#renderer/sidebar/list/SessionList.tsx'
import { CrewSection, CustomizeRail, PluginSeat } from '#renderer/sidebar/slots.ts'
import { sessionRowStyles as styles } from '#renderer/sidebar/styles.ts'
import { NavigationItems } from './NavigationItems.tsx'
import { SidebarFooter } from './SidebarFooter.tsx'
import { SidebarNavButton } from './SidebarNavButton.tsx'
import { ariaKeyShortcuts, NEW_SESSION_SHORTCUT_LABEL, SEARCH_SHORTCUT_LABEL } from './shortcuts.ts'

/**
 * The mark is hidden from screen readers, and no text stands in for it.
 */
export const WindowMark = () => (
  <span className={styles.windowMark} data-window-mark>
    <span aria-hidden className={styles.wordmark} data-wordmark />
  </span>
)

/**
 * A component of its own around the plugins' seat; the sidebar hands it to the session list as a
 * child, so it stands within the list's part of the column.
 */
export const SidebarPluginSection = () => <PluginSeat slot="sidebar.section" />

/**
 * Draws the column from top to bottom and gives its parts one shared callback, which they call
 * before they lead somewhere. While the customize overlay is open, that overlay's rail takes the
 * place of the whole column.
 */
export function Sidebar() {
  useLocale()
  const isCustomizing = useCustomizeOverlay(({ open }) => open)
  // Docked, the column stands beside the view and owns the left divider for assistive technology.
  // Otherwise it is a drawer, and there is no divider to point to.
  const isDocked = useLayout(({ medium }) => medium)
  const setLeft = useLayout(({ setLeft }) => setLeft)
  const startNew = useApp(({ startNew }) => startNew)
  const person = useHost(({ state }) => state.account.person)

  // A drawer would cover what was asked for.
  const onNavigate = useCallback(() => {
    // Docked, navigating leaves the column as it is; only a drawer is closed.
    if (!isDocked) setLeft(false)
  }, [isDocked, setLeft])

  // Used by the button at the top and by the session list, so both close a drawer before the new
  // conversation starts.
  function onNew() {
    onNavigate()
    startNew()
  }

  // The search itself is the palette; the sidebar only opens it, after a drawer is out of the way.
  function search() {
    onNavigate()
    setPaletteOverlay({ palette: true })
  }

  // All hooks stand above this line, since opening the overlay must not change how many of them
  // run.
  if (isCustomizing) return <CustomizeRail />
  return (
    <nav
      className={styles.sidebar}
      aria-label={translate('nav.sidebar')}
      aria-owns={isDocked ? dividers.left : undefined}
      data-sidebar
    >
      <div className={styles.toolbar}>
        <WindowMark />
        <IconButton
          label={translate('nav.search')}
          shortcut={SEARCH_SHORTCUT_LABEL}
          aria-keyshortcuts={ariaKeyShortcuts(SEARCH_SHORTCUT_LABEL)}
          icon={<SearchIcon />}
          onClick={search}
          data-sidebar-search
        />
        <IconButton label={translate('nav.hide_sidebar')} icon={<PanelLeftIcon />} onClick={() => setLeft(false)} />
      </div>
      <div>
        <SidebarNavButton
          primary
          nav="new-session"
          icon={<PlusIcon />}
          label={translate('nav.new_session')}
          shortcut={NEW_SESSION_SHORTCUT_LABEL}
          onClick={onNew}
        />
        <CrewSection onNavigate={onNavigate} />
        <NavigationItems onNavigate={onNavigate} />
      </div>
      <SessionList onNew={onNew} onNavigate={onNavigate}>
        <div>
          <SidebarPluginSection />
        </div>
      </SessionList>
      <SidebarFooter person={person} onNavigate={onNavigate} />
    </nav>
  )
}
