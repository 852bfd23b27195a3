/** The panes that there are. Each is fetched when it is first opened; what isn't here has no tab, command or address. */
import type { ComponentType } from 'react'
import type { ConversationPane } from '#renderer/foundation/routes/routes.ts'
import type { WorkPaneDetail } from '#renderer/shell/stores/workPane.ts'

export interface PaneProps {
  /** A pane stays there once it was opened. Out of sight it asks nothing and draws nothing. */
  visible: boolean
}

type Fetch = () => Promise<{ default: ComponentType<PaneProps> }>

export const panes: Partial<Record<ConversationPane | WorkPaneDetail, Fetch>> = {}
