import { componentSlot } from '#renderer/foundation/slots.ts'
import type { WorkPaneAppFrame } from '#renderer/shell/stores/workPane.ts'
import type { PaneProps } from './pane.ts'

/** The app of a tool call. It goes on while another pane is in front of it. */
export const PinnedApp = componentSlot<{ frame: WorkPaneAppFrame; onClose(): void }>()

/** The missions of the folder, beside the open conversation. */
export const FleetPane = componentSlot<PaneProps>()

/** The tabs of plugins that have a panel, and the panel of the one with that id. */
export const PluginTabs = componentSlot<{ shown: string | null; onChoose(plugin: string): void }>()
export const PluginPanelView = componentSlot<{ plugin: string }>()
