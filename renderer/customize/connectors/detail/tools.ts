/** A connector's tools as its list shows them, with those that only its settings still know. */
import type { McpServer, McpTool } from '#core/engine/connectors.ts'
import { isRecord } from '#core/records/open.ts'
import { isBuiltinBrowserConnector } from '#renderer/apps/records/connectors.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { ownLine, ownName } from '#renderer/foundation/texts/ownWords.ts'

export interface ToolParam {
  name: string
  type: string
  required: boolean
  description: string | null
}

export interface ToolEntry {
  id: string
  label: string
  description: string | null
  /** What one calls it in a message. Null when the connector doesn't offer it now. */
  tool: string | null
  params: readonly ToolParam[]
}

/**
 * Anything but an object with a `properties` object gives an empty list, not an error. A property
 * whose own value isn't a record still gets its row, with type `any` and no description, so a
 * sloppy schema doesn't hide a parameter's name.
 */
export function toolSchemaParams(schema: unknown): ToolParam[] {
  if (!isRecord(schema) || !isRecord(schema.properties)) return []
  const required = Array.isArray(schema.required) ? schema.required : []
  return Object.entries(schema.properties).map(([name, given]) => {
    const { type, description } = isRecord(given) ? given : {}
    return {
      ...{ name, type: typeName(type), required: required.includes(name) },
      description: (typeof description === 'string' && description.trim()) || null,
    }
  })
}

/**
 * A schema may give one type or a list. `['string', 'null']` becomes `string | null`. A missing
 * type, or a list without strings, joins to an empty text and falls back to `any`.
 */
function typeName(type: unknown) {
  if (typeof type === 'string') return type
  const several = Array.isArray(type) ? type.filter((one) => typeof one === 'string') : []
  return several.join(' | ') || 'any'
}

export const toolLabel = (server: Pick<McpServer, 'name'>, id: string): string =>
  (isBuiltinBrowserConnector(server) && ownName('connectors', id)) || humanizeIdentifier(id)

export function toolEntries(server: McpServer, tools: readonly McpTool[]): ToolEntry[] {
  const offered = tools.map(
    ({ name, description, prefixed_name, input_schema }): ToolEntry => ({
      ...{ id: name, label: toolLabel(server, name) },
      description: (isBuiltinBrowserConnector(server) && ownLine('connectors', name)) || (description ?? null),
      tool: prefixed_name || `${server.name} / ${name}`,
      params: toolSchemaParams(input_schema),
    }),
  )
  // These lists can name a tool that the server doesn't offer now, and one id can stand in several
  // of them, so the Set below leaves one row for each. `always_allow_tools` may be absent.
  const stored = [...server.enabled_tools, ...server.disabled_tools, ...(server.always_allow_tools ?? [])]
  // Ids are compared with a tool's plain `name`, not with its `prefixed_name`, as `id` is set from
  // `name` above.
  const missing = [...new Set(stored)].filter((id) => !offered.some((entry) => entry.id === id))
  const kept = missing.map(
    (id): ToolEntry => ({
      ...{ id, label: toolLabel(server, id), description: null, tool: null, params: [] },
    }),
  )
  // Sorting in place changes just the new array made here, neither `tools` nor the server's lists.
  // Offered and kept tools end up mixed by id.
  return [...offered, ...kept].sort((a, b) => a.id.localeCompare(b.id))
}

/** `query` in small letters. */
export const toolMatchesQuery = (
  id: string,
  description: string | null | undefined,
  query: string,
  tool?: string | null,
): boolean => [id, humanizeIdentifier(id), description, tool].some((text) => text?.toLowerCase().includes(query))
