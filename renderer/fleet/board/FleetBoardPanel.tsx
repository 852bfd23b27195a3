/** Missions from one window: who works on what, what they write to each other, and what has happened. */
import { type ReactNode, useState } from 'react'
import { useTextDirection } from '#renderer/foundation/page/direction.ts'
import { summarizeWorkerRows } from '#renderer/foundation/state/workers/boards.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ActivityTab } from '#renderer/fleet/activity/ActivityTab.tsx'
import { MailTab } from '#renderer/fleet/mail/MailTab.tsx'
import { useMeantPresses } from '#renderer/kit/button/useMeantPresses.ts'
import { TabsList, TabsPanel, TabsRoot, TabsTab } from '#renderer/kit/layout/tabs/Tabs.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'
import { CompactContext } from './BoardPage.tsx'
import styles from './board.module.css'
import { Overview } from './Overview.tsx'
import type { FleetBoardProps, FleetBoardTab } from './types.ts'
import { useBoardRuns } from './useBoardRuns.ts'

/**
 * The order of the keys is the order of the tabs and of their panels. The type check demands a
 * text for each tab, so a new one in FleetBoardTab has to be added here and to the counts and
 * panels below.
 */
const tabs = {
  overview: 'overview.title',
  mail: 'fleet.board.tab_mail',
  activity: 'fleet.board.tab_activity',
} as const satisfies Record<FleetBoardTab, TextKey>

export function FleetBoardPanel(props: FleetBoardProps): ReactNode {
  const { fleetRuns, compact = false, refreshSeq = 0, agentSeq = 0, defaultTab = 'overview', onRefresh } = props
  useLocale()
  // The default counts only on the first render; another defaultTab later doesn't move somebody
  // who is already reading a tab.
  const [tab, setTab] = useState<FleetBoardTab>(defaultTab)
  const [refreshes, setRefreshes] = useState(0)
  const runs = useBoardRuns(fleetRuns)
  // A sum, so that a refresh from outside and one from the board itself both give a new number: 3
  // from outside and 1 of its own make 4, and the next of either makes 5.
  const seq = refreshSeq + refreshes
  // Mail and activity report their own counts upwards through onCount. Until they do, the count is
  // 0 and the tab shows no number.
  const [written, setWritten] = useState(0)
  const [happened, setHappened] = useState(0)
  // Workers of the selected mission and those on this computer together: 3 and 2 show as 5. With
  // no mission selected only the local ones count.
  const atWork = (runs.selected?.workers ?? 0) + summarizeWorkerRows(props.rows).workers.length
  const counts: Record<FleetBoardTab, number> = { overview: atWork, mail: written, activity: happened }
  // The props come first, so that runs, seq and agentSeq from here win over what was passed in,
  // including the default for agentSeq.
  const shared = { ...props, runs, seq, agentSeq }

  // Raises the board's own number and also tells the owner, if it wants to know. The updater form
  // counts two calls before a render as two.
  function refreshAll() {
    setRefreshes((count) => count + 1)
    onRefresh?.()
  }
  // All three are made on each render, whichever tab is open. Mail gets agentSeq added to its seq,
  // so news from an agent changes its number too; the overview gets the two apart.
  const panels: Record<FleetBoardTab, ReactNode> = {
    overview: <Overview {...shared} onRefreshAll={refreshAll} />,
    mail: <MailTab {...shared} seq={seq + agentSeq} onCount={setWritten} />,
    activity: <ActivityTab run={runs.selected?.id ?? null} onCount={setHappened} />,
  }
  // Two hooks are called within the markup, so no return may come before it that is taken only
  // sometimes. The panels stay mounted behind the other tabs, and RestingPane is told which one is
  // visible. The context tells BoardPage deep inside whether it has to scroll by itself.
  return (
    <CompactContext value={compact}>
      <TabsRoot
        {...useMeantPresses()}
        dir={useTextDirection()}
        value={tab}
        onValueChange={(next) => next && setTab(next as FleetBoardTab)}
        className={styles.board}
        data-fleet-board=""
        data-compact={compact ? '' : undefined}
        data-fleet-active-tab={tab}
      >
        <TabsList aria-label={translate('fleet.board.label')} className={styles.tabs}>
          {(Object.keys(tabs) as FleetBoardTab[]).map((name) => (
            <TabsTab key={name} value={name} data-ring="inside" data-fleet-tab={name}>
              {translate(tabs[name])}
              {!compact && counts[name] > 0 && <span className={styles.count}>{formatNumber(counts[name])}</span>}
            </TabsTab>
          ))}
        </TabsList>
        {(Object.keys(tabs) as FleetBoardTab[]).map((name) => (
          <TabsPanel key={name} value={name} keepMounted className={styles.panel} data-fleet-panel={name}>
            <RestingPane visible={tab === name}>{panels[name]}</RestingPane>
          </TabsPanel>
        ))}
      </TabsRoot>
    </CompactContext>
  )
}
