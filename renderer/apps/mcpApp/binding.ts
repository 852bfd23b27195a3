import type { McpTool } from '#core/engine/connectors.ts'
import type { McpAppBinding as ShownApp } from '#renderer/transcript/tools/slots.ts'

/** A tool that brings a page of its own. */
export interface McpAppBinding extends ShownApp {
  name: string
  /** As the agent calls it, and rows name it. */
  prefixedName: string
}

export function toMcpAppBinding({ server, name, prefixed_name, ui }: McpTool): McpAppBinding | null {
  const resourceUri = ui?.resource_uri
  if (!resourceUri?.startsWith('ui://')) return null
  const title = ui!.entrypoints.find(({ title }) => title)?.title ?? (serverWords(server) || name)
  return { server, name, prefixedName: prefixed_name, resourceUri, entrypoints: ui!.entrypoints, title }
}

/** Those of a plugin begin with "plugin-", and the length of its name. */
const serverWords = (server: string) =>
  server
    .replace(/^plugin-\d+-/, '')
    .replace(/[-_]+/g, ' ')
    .trim()
