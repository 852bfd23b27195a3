/*
 * Importing this plugs the panel into the shell. The panel itself is loaded lazily, while
 * `hasPane` and `showWhenHandsAreFree` are handed over directly, so that others can call them
 * before the panel's code has arrived.
 */
import { hasWorkPane } from '#renderer/content/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import * as foundation from '#renderer/foundation/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { RightPanelSlot } from '#renderer/shell/slots.ts'
import { panelActions } from './actions.ts'
import { showWhenHandsAreFree } from './handsFree.ts'
import { hasPane } from './panes.ts'

fill(
  RightPanelSlot,
  lazyPart(async () => (await import('./RightPanel.tsx')).RightPanel),
)
fill(foundation.hasPane, hasPane)
fill(foundation.showUnasked, showWhenHandsAreFree)
fill(hasWorkPane, hasPane)
addActions(panelActions)
