/*
 * Fills the slots of shell, sidebar, composer and panes with the parts that draw plugins. It works
 * through its import alone, and each part's module is loaded by a dynamic import.
 */
import { ComposerDock } from '#renderer/composer/box/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { PluginPanelView, PluginTabs } from '#renderer/panes/panel/slots.ts'
import * as shell from '#renderer/shell/slots.ts'
import * as sidebar from '#renderer/sidebar/slots.ts'

/**
 * One lazy part serves both slots, shell and sidebar.
 */
const seat = lazyPart(async () => (await import('./PluginSeat.tsx')).PluginSeat)

fill(shell.PluginSeat, seat)
fill(sidebar.PluginSeat, seat)
fill(
  ComposerDock,
  lazyPart(async () => (await import('./PluginSeat.tsx')).PluginDock),
)
fill(
  PluginTabs,
  lazyPart(async () => (await import('./PluginPanelView.tsx')).PluginTabs),
)
fill(
  PluginPanelView,
  lazyPart(async () => (await import('./PluginPanelView.tsx')).PluginPanelView),
)
