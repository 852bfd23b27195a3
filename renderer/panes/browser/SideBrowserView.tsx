/*
 * Puts the side browser together from one store: tabs, address and tools, ports where the host has
 * them, notices, the page and its console. State flows down from `browser.store`, and the parts
 * answer by calling `browser` or `host`. The viewport and whether the console is open live here,
 * because the tools change them and the stage or the drawer follows. An address asked for
 * elsewhere stays pending until the store is ready.
 */
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { useStore } from 'zustand'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { PortsSection } from '#renderer/panes/ports/PortsSection.tsx'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { clearPendingBrowserUrl, useWorkPane } from '#renderer/shell/stores/workPane.ts'
import { AddressBar, addressField } from './AddressBar.tsx'
import { BrowserNotices } from './BrowserNotices.tsx'
import styles from './browser.module.css'
import { ConsoleDrawer } from './ConsoleDrawer.tsx'
import { PageTools } from './PageTools.tsx'
import type { Viewport } from './place.ts'
import type { BrowserHost, SideBrowser } from './sideBrowser.ts'
import { Stage } from './Stage.tsx'
import { activeBrowserTab, isHttpUrl } from './tabs.ts'
import { TabStrip } from './TabStrip.tsx'
import { usePictureToMessage } from './usePictureToMessage.ts'

export interface SideBrowserProps {
  host: BrowserHost
  browser: SideBrowser
}

export function SideBrowserView({ host, browser }: SideBrowserProps): ReactNode {
  const state = useStore(browser.store)
  const hasPorts = useHost(({ api }) => api.ports !== undefined)
  const [viewport, setViewport] = useState<Viewport>({ preset: 'full', isLandscape: false })
  const [hasConsole, setConsole] = useState(false)
  const picture = usePictureToMessage(host, browser)
  // What `start` returns becomes the cleanup, so the browser is left again when the pane goes or
  // another browser comes in.
  useEffect(() => browser.start(), [browser])
  useAskedPage(browser, state.isReady)
  useFocusedAddress(state.isReady && activeBrowserTab(state.tabs).url === null)

  // The ports get this address to compare with. When one begins to be served, the page is reloaded
  // only if it was unreachable; one that works is left as it is.
  const { url } = activeBrowserTab(state.tabs)
  return (
    <>
      <TabStrip browser={browser} tabs={state.tabs} />
      <fieldset aria-label={translate('browser.controls')} className={styles.controls}>
        <AddressBar browser={browser} state={state} />
        <PageTools
          {...{ host, browser, state, viewport, picture, hasConsole }}
          onViewport={setViewport}
          onConsole={() => setConsole(!hasConsole)}
        />
      </fieldset>
      {hasPorts && (
        <div className={styles.ports}>
          <PortsSection
            activeUrl={url}
            onOpen={(found) => void browser.open(found)}
            onServed={() => void (state.page?.problem === 'unreachable' && browser.go('reload'))}
          />
        </div>
      )}
      <BrowserNotices state={state} />
      <Stage {...{ host, browser, state, viewport }} />
      {hasConsole && (
        <ConsoleDrawer {...{ browser, picture, url }} entries={state.console} onClose={() => setConsole(false)} />
      )}
    </>
  )
}

/** A link elsewhere in the window leads here. */
function useAskedPage(browser: SideBrowser, isReady: boolean) {
  const asked = useWorkPane(({ pendingBrowserUrl }) => pendingBrowserUrl)
  useEffect(() => {
    // Until the store is ready the address stays where it is, and the effect runs again when
    // `isReady` turns.
    if (asked === null || !isReady) return
    // Taken away before it is opened, so that a later run doesn't open the same address twice. One
    // that isn't http is thereby dropped too.
    clearPendingBrowserUrl(asked)
    if (isHttpUrl(asked)) void browser.open(asked)
  }, [browser, asked, isReady])
}

/** An empty tab waits for an address, unless the person is busy elsewhere. */
function useFocusedAddress(isEmpty: boolean) {
  // An effect event, so the effect below depends on `isEmpty` alone and still calls the latest
  // function.
  const focus = useEffectEvent(() => {
    const focused = focusedElement()
    // Focus on a pane's tab or in the strip of tabs counts as free: from there the person has just
    // come to the empty tab. Focus in a message, for instance, is left alone.
    const isFree = !focused || focused.closest('[data-pane-tab], [data-browser-tabs]')
    if (isFree) giveFocus(document.querySelector<HTMLElement>(addressField))
  })
  useEffect(() => {
    if (!isEmpty) return
    const frame = requestAnimationFrame(focus)
    // If the tab gets an address before the next frame, the field no longer takes the keyboard.
    return () => cancelAnimationFrame(frame)
  }, [isEmpty])
}
