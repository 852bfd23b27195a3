/** The panes that there are. Each is fetched when it is first opened; what isn't here has no tab, command or address. */
import type { ComponentType } from 'react'
import { isFilled } from '#renderer/foundation/slots.ts'
import type { Pane, PaneProps } from './pane.ts'
import { FleetPane, PinnedApp, PluginPanelView } from './slots.ts'

/**
 * The shape of a module whose default export is the pane, so an `import()` fits as it is.
 */
type Fetch = () => Promise<{ default: ComponentType<PaneProps> }>

/**
 * A lookup can give undefined: `mcp-app` and `plugin` have no entry, since they take other props
 * than `PaneProps`.
 */
export const panes: Partial<Record<Pane, Fetch>> = {
  review: () => import('#renderer/panes/review/ReviewPane.tsx'),
  terminal: () => import('#renderer/panes/terminal/TerminalPane.tsx'),
  browser: () => import('#renderer/panes/browser/BrowserPane.tsx'),
  overview: () => import('#renderer/panes/overview/OverviewPane.tsx'),
  files: () => import('#renderer/panes/files/FilesPane.tsx'),
  editor: () => import('#renderer/panes/editor/EditorPane.tsx'),
  simulator: () => import('#renderer/panes/simulator/SimulatorPane.tsx'),
  agents: () => import('#renderer/panes/overview/details/WorkPaneAgentsSection.tsx'),
  tasks: () => import('#renderer/panes/overview/details/WorkPaneTasksSection.tsx'),
  background: () => import('#renderer/panes/overview/details/WorkPaneBackgroundSection.tsx'),
  context: () => import('#renderer/panes/overview/details/WorkPaneContextSection.tsx'),
  cost: () => import('#renderer/panes/overview/details/WorkPaneCostSection.tsx'),
  artifacts: () => import('#renderer/panes/artifacts/ConversationArtifactsPane.tsx'),
  // The slot is imported already, so nothing is fetched; the wrapping only gives it the shape of
  // the others.
  fleet: async () => ({ default: FleetPane }),
}

/** These are there only with what others put into them. */
const filled: Partial<Record<string, object>> = {
  'mcp-app': PinnedApp,
  plugin: PluginPanelView,
  fleet: FleetPane,
}

/**
 * The slots are asked first. `fleet` has an entry in `panes` too, but counts only while its slot
 * is filled; `terminal` has no slot, so its entry is enough.
 */
export function hasPane(pane: string): boolean {
  const slot = filled[pane]
  return slot ? isFilled(slot) : Object.hasOwn(panes, pane)
}
