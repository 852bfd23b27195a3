/*
 * Fills the slots that the transcript and the panel offer for apps, and drops what is held when
 * connectors or plugins change. The components come by dynamic import, but the hook and the plain
 * function are there at once, as callers need their results directly.
 */
import { onConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { onPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { PinnedApp } from '#renderer/panes/panel/slots.ts'
import * as tools from '#renderer/transcript/tools/slots.ts'
import { forgetMcpAppResources } from './resources.ts'
import { refreshMcpAppScopes } from './scopes.ts'
import { mcpAppCallOf } from './toolItem.ts'
import { useMcpAppBinding } from './useMcpAppBinding.ts'

fill(tools.useMcpAppBinding, useMcpAppBinding)
fill(tools.mcpAppCallOf, mcpAppCallOf)
fill(
  tools.McpAppFrame,
  lazyPart(async () => (await import('./McpAppFrame.tsx')).McpAppFrame),
)
fill(
  PinnedApp,
  lazyPart(async () => (await import('./PinnedMcpApp.tsx')).PinnedMcpApp),
)

function forget() {
  // Pages go first, so nothing that the refresh sets off can be served an old one.
  forgetMcpAppResources()
  refreshMcpAppScopes()
}
onConnectorsChanged(forget)
onPluginsChanged(forget)
