/** What the right panel shows now, and what it could. */
import { useMemo } from 'react'
import { useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import type { ConversationPane } from '#renderer/foundation/routes/routes.ts'
import { useHasSimulators } from '#renderer/panes/simulator/found.ts'
import { useSessionThread, useShownPane } from '#renderer/shell/frame/rightPanel.tsx'
import type { WorkPaneAppFrame, WorkPaneDetail } from '#renderer/shell/stores/workPane.ts'
import { isForeignDetail, isLargeDetail, offeredPanes } from './paneList.ts'
import type { Pane } from './pane.ts'

export interface PanelView extends ReturnType<typeof offeredPanes> {
  tab: ConversationPane
  detail: WorkPaneDetail | null
  /** That of a tool call, also while something else is in front of it. */
  app: WorkPaneAppFrame | null
  /** It needs more room than lists do. */
  wide: boolean
  /** Null while a small detail shows, which has the panel for itself. */
  primary: Pane | null
  companion: Pane | null
  /** Which tab is pressed. */
  pressed: Pane | 'more'
  isSplit: boolean
  split(companion: Pane | null): void
}

const isText = (text: string): text is string => text !== ''

export function usePanelView(): PanelView {
  const { pane: tab, detail, app, wide } = useShownPane()
  const layout = useInterfaceLayout()
  const hasSimulators = useHasSimulators()
  const isSession = useSessionThread() !== null
  const offered = useMemo(() => offeredPanes(layout, { hasSimulators, isSession }), [layout, hasSimulators, isSession])
  const [wished, setWished] = usePref('workpane.split', isText, 'off')

  const primary = detail === null ? tab : isLargeDetail(detail) ? detail : null
  const companion = offered.candidates.find((pane) => pane === wished && pane !== primary) ?? null
  return {
    ...offered,
    ...{ tab, detail, app, wide, primary },
    companion: primary && companion,
    pressed: detail === null ? tab : detail === 'editor' || isForeignDetail(detail) ? detail : 'more',
    isSplit: wished !== 'off',
    split: (pane) => setWished(pane),
  }
}
