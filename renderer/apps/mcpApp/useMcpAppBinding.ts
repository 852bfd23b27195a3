/*
 * Finds the app of a tool in the scope shared by the conversation and draws again when that entry
 * changes. An effect has the scope look for the tool while the component is mounted.
 */
import { useCallback, useEffect, useMemo, useSyncExternalStore } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { mcpAppScopeKey } from '#renderer/shell/stores/workPane.ts'
import type { McpAppBinding } from './binding.ts'
import { mcpAppScopeFor } from './scopes.ts'

const nothingToHear = () => () => {}

/** The app of a call's tool. Tools of the program itself have none, and load nothing. */
export function useMcpAppBinding(toolName: string | null): McpAppBinding | null {
  const tool = toolName?.startsWith('mcp_') ? toolName : null
  const api = useHost(({ api }) => api)
  const key = useHost(({ state }) => mcpAppScopeKey(state))
  const workspace = useHost(({ state }) => state.workspace)
  const scope = useMemo(() => tool && mcpAppScopeFor(api, key, workspace), [tool, api, key, workspace])
  useEffect(() => (scope && tool ? scope.look(tool) : undefined), [scope, tool])
  // Gives the entry itself, never a copy: React compares snapshots by identity. Unknown tools and
  // those without an app both give null.
  const find = useCallback(() => (scope && tool && scope.store.getState().bindings.get(tool)) || null, [scope, tool])
  return useSyncExternalStore(scope ? scope.store.subscribe : nothingToHear, find)
}
