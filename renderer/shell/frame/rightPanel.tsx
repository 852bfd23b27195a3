/** What the frame knows of the right panel: how much room its pane wants, and what lies over it. */
import { createContext, memo, type ReactNode, useContext, useEffect } from 'react'
import type { PanelImperativeHandle } from 'react-resizable-panels'
import { isPaneAvailable, layoutAllows, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { useActivePane, useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { RightPanelSlot, SideViewSlot } from '#renderer/shell/slots.ts'
import { useVuzezView } from '#renderer/shell/stores/vuzezView.ts'
import {
  closeStaleAppFrame,
  isWidePane,
  mcpAppScopeKey,
  useWorkPane,
  workPaneMode,
} from '#renderer/shell/stores/workPane.ts'
import styles from './frame.module.css'
import { Region } from './Region.tsx'

/** The open conversation, if it is one of this computer's Engine alone. */
export function useSessionThread(): string | null {
  const activeId = useApp(({ activeId }) => activeId)
  const homeId = useApp(({ homeId }) => homeId)
  const meta = useConversationPart(({ meta }) => meta)
  return workPaneMode(activeId, homeId, false, meta) === 'session' ? activeId : null
}

/** The pane, its detail and the app beside them, less what this layout or this conversation doesn't have. */
export function useShownPane() {
  const layout = useInterfaceLayout()
  const [active] = useActivePane()
  const asked = useWorkPane(({ detail }) => detail)
  const app = useWorkPane(({ mcpApp }) => mcpApp)
  const scopeKey = useHost(({ state }) => mcpAppScopeKey(state))
  const sessionKey = useApp(({ readThread, activeId }) => readThread ?? activeId ?? 'home')
  const session = useSessionThread()
  // biome-ignore lint/correctness/useExhaustiveDependencies: a frame that arrives late is looked at too
  useEffect(() => closeStaleAppFrame(scopeKey, sessionKey), [scopeKey, sessionKey, app])

  const pane = isPaneAvailable(active, layout) ? active : 'overview'
  const pinned = app?.scopeKey === scopeKey && app.sessionKey === sessionKey ? app : null
  const isGone =
    (asked === 'editor' && !layoutAllows('editor', layout)) ||
    (asked === 'mcp-app' && !pinned) ||
    (asked === 'fleet' && session === null)
  const detail = pane !== 'overview' || isGone || (asked && !isPaneAvailable(asked, layout)) ? null : asked
  return { pane, detail, app: pinned, wide: isWidePane(pane, detail) }
}

export const RightPanelHandleContext = createContext<PanelImperativeHandle | null>(null)

/** Reads and sets the panel's width; null in a drawer, and while it is parked. */
export const useRightPanelHandle = (): PanelImperativeHandle | null => useContext(RightPanelHandleContext)

export const RightSide = memo(function RightSide(): ReactNode {
  const about = useVuzezView(({ about }) => about)
  return (
    <>
      <div className={styles.layer} data-covered={about ? '' : undefined} inert={about}>
        <Region name="right-panel">
          <RightPanelSlot />
        </Region>
      </div>
      {about && (
        <div className={styles.layer}>
          <Region name="side-view" claim="side">
            <SideViewSlot />
          </Region>
        </div>
      )}
    </>
  )
})
