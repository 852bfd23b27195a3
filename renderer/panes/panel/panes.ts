/** The panes that there are. Each is fetched when it is first opened; what isn't here has no tab, command or address. */
import type { ComponentType } from 'react'
import { isFilled } from '#renderer/foundation/slots.ts'
import type { ConversationPane } from '#renderer/foundation/routes/routes.ts'
import type { WorkPaneDetail } from '#renderer/shell/stores/workPane.ts'
import { PinnedApp, PluginPanel } from './slots.ts'

export interface PaneProps {
  /** A pane stays there once it was opened. Out of sight it asks nothing and draws nothing; `RestingPane` does that. */
  visible: boolean
}

export type Pane = ConversationPane | WorkPaneDetail

type Fetch = () => Promise<{ default: ComponentType<PaneProps> }>

export const panes: Partial<Record<Pane, Fetch>> = {
  review: () => import('#renderer/panes/review/ReviewPane.tsx'),
  terminal: () => import('#renderer/panes/terminal/TerminalPane.tsx'),
  browser: () => import('#renderer/panes/browser/BrowserPane.tsx'),
  overview: () => import('#renderer/panes/overview/OverviewPane.tsx'),
  files: () => import('#renderer/panes/files/FilesPane.tsx'),
  editor: () => import('#renderer/panes/editor/EditorPane.tsx'),
  simulator: () => import('#renderer/panes/simulator/SimulatorPane.tsx'),
  tasks: () => import('#renderer/panes/overview/details/TasksDetail.tsx'),
  background: () => import('#renderer/panes/overview/details/BackgroundDetail.tsx'),
  context: () => import('#renderer/panes/overview/details/ContextDetail.tsx'),
  cost: () => import('#renderer/panes/overview/details/CostDetail.tsx'),
  artifacts: () => import('#renderer/panes/artifacts/ArtifactsPane.tsx'),
}

export const hasPane = (pane: string): boolean =>
  Object.hasOwn(panes, pane) ||
  (pane === 'mcp-app' && isFilled(PinnedApp)) ||
  (pane === 'plugin' && isFilled(PluginPanel))
