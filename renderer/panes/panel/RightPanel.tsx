/** The right column: one pane at a time, or two. */
import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useActivePane, useApp, useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ProvenancePopover } from '#renderer/review/provenance/ProvenancePopover.tsx'
import { Region } from '#renderer/shell/frame/Region.tsx'
import { useCenterCovered } from '#renderer/shell/stores/center.ts'
import { all, dividers, focusedElement, giveFocus, hasLayoutBox } from '#renderer/shell/stores/elements.ts'
import { useTabFocus } from '#renderer/shell/stores/tabFocus.ts'
import { useVuzezView } from '#renderer/shell/stores/vuzezView.ts'
import { closeAppFrame, dismissWorkPaneDetail, useWorkPane, whichApp } from '#renderer/shell/stores/workPane.ts'
import { useFollowing } from './following.ts'
import { LiveJobsProvider } from './liveJobs.tsx'
import { PanelHeader } from './PanelHeader.tsx'
import { PaneView } from './PaneView.tsx'
import styles from './panel.module.css'
import type { Pane } from './pane.ts'
import { isForeignDetail, isLargeDetail, keepsItsView } from './paneList.ts'
import { RestingPane } from './RestingPane.tsx'
import { useRoom } from './room.ts'
import { PinnedApp, PluginPanelView } from './slots.ts'
import { SplitDivider, useShares } from './SplitDivider.tsx'
import { useKeptTabs } from './useKeptTabs.ts'
import { type PanelView, usePanelView } from './usePanelView.ts'

export function RightPanel(): ReactNode {
  useLocale()
  const view = usePanelView()
  const isSeen = useIsSeen()
  const isDrawer = useLayout(({ wide }) => !wide)
  useFollowing()
  useRoom(view.wide)
  useKeptTabs(view.hasEditor)
  useSettledDetail(view)
  useOverviewAtHome()
  const panel = useRef<HTMLElement>(null)
  useKeptFocus(panel, view)
  useTabFocus(isSeen)
  return (
    <aside
      ref={panel}
      aria-label={translate('pane.panel')}
      aria-owns={isDrawer ? undefined : dividers.right}
      data-right-panel=""
      data-active-pane={view.detail ?? view.tab}
      data-drawn={isDrawer ? 'drawer' : 'column'}
      className={`sheet ${styles.panel}`}
    >
      <LiveJobsProvider isSeen={isSeen}>
        <RestingPane visible={isSeen}>
          <PanelHeader view={view} />
        </RestingPane>
        <Content view={view} isSeen={isSeen} />
      </LiveJobsProvider>
      <ProvenancePopover />
    </aside>
  )
}

/** The panel stays drawn while it is put away or covered. */
function useIsSeen() {
  const isOpen = useLayout(({ rightOpen }) => rightOpen)
  const isCentreCovered = useCenterCovered()
  const isUnderProfile = useVuzezView(({ about }) => about)
  return isOpen && !isCentreCovered && !isUnderProfile
}

function Content({ view, isSeen }: { view: PanelView; isSeen: boolean }) {
  const { detail, app, primary, companion } = view
  const plugin = useWorkPane(({ pluginPanel }) => pluginPanel)
  const readThread = useApp(({ readThread }) => readThread)
  const mounted = useMounted(primary, companion)
  const area = useRef<HTMLDivElement>(null)
  const shares = useShares()
  const small = detail !== null && !isForeignDetail(detail) && !isLargeDetail(detail) ? detail : null
  return (
    <div
      ref={area}
      data-workspace-split={companion ?? undefined}
      className={styles.content}
      style={companion ? shares.style : undefined}
    >
      {companion && <SplitDivider area={area} shares={shares} />}
      {small && (
        <div
          key={keepsItsView(small) ? small : `${small} ${readThread}`}
          data-pane-slot={small}
          data-pane-active=""
          className={styles.slot}
        >
          <PaneView pane={small} visible={isSeen} />
        </div>
      )}
      {app && (
        <Foreign key={whichApp(app)} name="mcp-app" isShown={detail === 'mcp-app'}>
          <PinnedApp frame={app} onClose={closeAppFrame} />
        </Foreign>
      )}
      {plugin && (
        <Foreign key={plugin} name="plugin" isShown={detail === 'plugin'}>
          <PluginPanelView plugin={plugin} />
        </Foreign>
      )}
      {mounted.map((pane) => {
        const isShown = pane === primary || pane === companion
        return (
          <div
            key={pane}
            data-pane-slot={pane}
            data-pane-active={isShown ? '' : undefined}
            data-companion={pane === companion ? '' : undefined}
            hidden={!isShown}
            inert={!isShown}
            className={styles.slot}
          >
            <PaneView pane={pane} visible={isShown && isSeen} />
          </div>
        )
      })}
    </div>
  )
}

/** What others have made goes on while another pane is in front of it. */
const Foreign = ({ name, isShown, children }: { name: string; isShown: boolean; children: ReactNode }) => (
  <div
    data-pane-slot={name}
    data-pane-active={isShown ? '' : undefined}
    hidden={!isShown}
    inert={!isShown}
    className={styles.slot}
  >
    <Region name={`pane-${name}`}>{children}</Region>
  </div>
)

/** What was open once stays, hidden, so that terminals, pages and files are as they were left. */
function useMounted(primary: Pane | null, companion: Pane | null): readonly Pane[] {
  const [mounted, setMounted] = useState<readonly Pane[]>([])
  const shown = [primary, companion].filter((pane) => pane !== null)
  // A phone's picture is only worth fetching while somebody looks at it.
  const kept = mounted.filter((pane) => pane !== 'simulator' || shown.includes(pane))
  const next = [...kept, ...shown.filter((pane) => !kept.includes(pane))]
  if (next.join() === mounted.join()) return mounted
  setMounted(next)
  return next
}

/** A detail belongs to the overview as it was opened; another pane ends it. */
function useSettledDetail({ tab }: PanelView) {
  const [first] = useState(tab)
  const last = useRef(first)
  useEffect(() => {
    if (last.current !== tab) dismissWorkPaneDetail()
    last.current = tab
  }, [tab])
}

/** The Vuzez's own conversation has no files and no commands to go on with. */
function useOverviewAtHome() {
  const [, setPane] = useActivePane()
  const isHome = useApp(({ activeId, homeId }) => activeId !== null && activeId === homeId)
  const wasHome = useRef(isHome)
  useEffect(() => {
    if (isHome && !wasHome.current) setPane('overview')
    wasHome.current = isHome
  }, [isHome, setPane])
}

/** Whose pane gives way to another one goes on at the tab that is pressed now. */
function useKeptFocus(panel: RefObject<HTMLElement | null>, { tab, detail }: PanelView) {
  const shown = detail ?? tab
  const last = useRef(shown)
  // Once this is drawn, it may be gone with what had it.
  const hadFocus = panel.current?.contains(document.activeElement) ?? false
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is about the moment in which that changes
  useLayoutEffect(() => {
    if (last.current === shown) return
    last.current = shown
    if (!hadFocus) return
    const frame = requestAnimationFrame(() => {
      // What was opened may have taken it; what is put away can't keep it.
      if (hasLayoutBox(focusedElement())) return
      giveFocus(all('[data-pane-tab]', panel.current!).find((tab) => tab.ariaPressed === 'true'))
    })
    return () => cancelAnimationFrame(frame)
  }, [shown])
}
