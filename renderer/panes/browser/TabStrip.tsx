/*
 * Draws the tabs as pairs of buttons, one to select and one to close, with a button for a new tab
 * behind them. It holds no state: a click calls `browser`, and the changed `tabs` come back as a
 * prop. Closing has a second step, a frame later, in which the keyboard moves to the tab in front.
 * That step finds its button by `data-browser-tab` and `aria-pressed`, so these attributes are
 * more than decoration.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CloseIcon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import strip from '#renderer/panes/terminal/terminal.module.css'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import type { SideBrowser } from './sideBrowser.ts'
import { activeBrowserTab, type BrowserTab, type BrowserTabs, browserTabLabel, mostBrowserTabs } from './tabs.ts'

export function TabStrip({ browser, tabs }: { browser: SideBrowser; tabs: BrowserTabs }): ReactNode {
  // Compared by identity below, so it has to be the very object from the list. With
  // `mostBrowserTabs` open, the button for another one disappears.
  const active = activeBrowserTab(tabs)
  return (
    <div className={strip.strip} data-browser-tabs="">
      {/* biome-ignore lint/a11y/useSemanticElements: with each new tab a fieldset would scroll back to its beginning */}
      <div role="group" aria-label={translate('browser.tabs')} className={classes.leaves}>
        {tabs.tabs.map((tab) => (
          <Leaf key={tab.id} tab={tab} isActive={tab === active} browser={browser} />
        ))}
      </div>
      {tabs.tabs.length < mostBrowserTabs && (
        <IconButton
          data-size="compact"
          label={translate('browser.new_tab')}
          icon={<PlusIcon size={16} />}
          onClick={() => void browser.open(null)}
        />
      )}
    </div>
  )
}

/**
 * Serves as a ref. Being one fixed function, it runs when a tab comes to the front and not after
 * each render, which would pull the strip back while somebody scrolls it. React passes null when
 * the tab loses the ref.
 */
const showTab = (tab: HTMLElement | null) => tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

/** The button that had it is gone with its tab. */
function keepFocus() {
  // If the person has put the keyboard elsewhere in the meantime, it stays there.
  if (!focusedElement()) giveFocus(document.querySelector<HTMLElement>('[data-browser-tab][aria-pressed="true"]'))
}

function Leaf({ tab, isActive, browser }: { tab: BrowserTab; isActive: boolean; browser: SideBrowser }) {
  const name = browserTabLabel(tab, translate('browser.new_tab'))
  return (
    <span ref={isActive ? showTab : undefined} className={classes.leaf} data-current={isActive ? '' : undefined}>
      <button
        type="button"
        aria-pressed={isActive}
        title={tab.url ?? name}
        data-ring="inside"
        data-browser-tab={tab.id}
        onClick={() => browser.select(tab.id)}
      >
        <span className="cut">{name}</span>
      </button>
      <button
        type="button"
        aria-label={translate('common.pair', { a: translate('browser.close_tab'), b: name })}
        data-ring="inside"
        className={classes.shut}
        onClick={() => {
          browser.close(tab.id)
          // A frame later, so that the closed tab's button has gone and the next one is marked as
          // pressed.
          requestAnimationFrame(keepFocus)
        }}
      >
        <CloseIcon size={12} />
      </button>
    </span>
  )
}
