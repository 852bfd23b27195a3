import type { ConversationPane } from '#renderer/foundation/routes/routes.ts'
import type { WorkPaneDetail } from '#renderer/shell/stores/workPane.ts'

export interface PaneProps {
  /** A pane stays there once it was opened. Out of sight it asks nothing and draws nothing; `RestingPane` does that. */
  visible: boolean
}

export type Pane = ConversationPane | WorkPaneDetail
