/** What the panel's header offers, in its order. */
import { HOST_CAN, type InterfaceLayout, isPaneAvailable, layoutAllows } from '#renderer/foundation/page/host.ts'
import { CONVERSATION_PANES, type ConversationPane } from '#renderer/foundation/routes/routes.ts'
import {
  FileCodeIcon,
  FolderIcon,
  GitCompareIcon,
  GlobeIcon,
  type Icon,
  OverviewIcon,
  TerminalIcon,
} from '#renderer/kit/icons/icons.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { WorkPaneDetail } from '#renderer/shell/stores/workPane.ts'
import type { Pane } from './pane.ts'

interface Shown {
  label: TextKey
  icon: Icon
}

export const tabs: Readonly<Record<ConversationPane | 'editor', Shown>> = {
  overview: { label: 'overview.title', icon: OverviewIcon },
  terminal: { label: 'pane.terminal', icon: TerminalIcon },
  review: { label: 'pane.review', icon: GitCompareIcon },
  browser: { label: 'pane.browser', icon: GlobeIcon },
  files: { label: 'pane.files', icon: FolderIcon },
  editor: { label: 'pane.editor', icon: FileCodeIcon },
}

const isTab = (name: string): name is ConversationPane => (CONVERSATION_PANES as readonly string[]).includes(name)

export const detailLabels = {
  artifacts: 'artifacts.title',
  fleet: 'customize.fleets',
  tasks: 'overview.tasks',
  agents: 'overview.agents',
  background: 'overview.background',
  context: 'overview.context',
  cost: 'overview.cost',
  editor: 'pane.editor',
  simulator: 'pane.simulator',
} as const satisfies Partial<Record<WorkPaneDetail, TextKey>>

export type ListedDetail = keyof typeof detailLabels

export const paneLabel = (pane: Pane): TextKey =>
  isTab(pane) ? tabs[pane].label : pane === 'mcp-app' || pane === 'plugin' ? 'pane.panel' : detailLabels[pane]

/** These are as large as a pane, and can stand beside one. */
export const isLargeDetail = (detail: WorkPaneDetail | null): detail is 'editor' | 'simulator' =>
  detail === 'editor' || detail === 'simulator'

/** It is about the whole folder: with another conversation it stays as the person has left it. */
export const keepsItsView = (detail: WorkPaneDetail): boolean => detail === 'fleet'

/** What others have made. It has a tab of its own, and goes on while something else is in front of it. */
export const isForeignDetail = (detail: WorkPaneDetail | null): detail is 'mcp-app' | 'plugin' =>
  detail === 'mcp-app' || detail === 'plugin'

export interface PanelFacts {
  hasSimulators: boolean
  /** The open conversation is one of this computer. */
  isSession: boolean
}

export function offeredPanes(layout: InterfaceLayout, { hasSimulators, isSession }: PanelFacts) {
  function canShow(pane: Pane) {
    if (pane === 'editor') return HOST_CAN.files && layoutAllows('editor', layout)
    if (pane === 'fleet') return isSession
    return pane !== 'simulator' || hasSimulators
  }
  const isOffered = (pane: Pane) => canShow(pane) && isPaneAvailable(pane, layout)
  const shownTabs = Object.keys(tabs).filter((name) => isTab(name) && isOffered(name)) as ConversationPane[]
  const details = (Object.keys(detailLabels) as ListedDetail[]).filter(isOffered)
  return {
    tabs: shownTabs,
    details,
    hasEditor: isOffered('editor'),
    /** What can stand beside another pane. */
    candidates: [...shownTabs, ...(['simulator', 'editor'] as const).filter(isOffered)] as Pane[],
  }
}
