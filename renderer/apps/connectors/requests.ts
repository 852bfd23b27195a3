/**
 * What pages ask of the Engine about its tool servers, which the person knows as connectors. Whoever changes something names
 * the revision that they have read; for an older one the Engine refuses with 412 or 428.
 */
import type { McpImportCandidate } from '#core/engine/connectors.ts'
import type { Read, Sent } from '#core/engine/line.ts'
import type { EngineLines } from '#core/engine/table.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import type { Answer } from '#renderer/foundation/failure/failure.ts'

export type McpServerList = Read<EngineLines['GET /v1/apps/mcp/servers']>
export type McpImportList = Read<EngineLines['GET /v1/apps/mcp/imports']>
export type McpServerDefinition = Sent<EngineLines['POST /v1/apps/mcp/servers']>
export type McpServerChanges = Sent<EngineLines['PATCH /v1/apps/mcp/servers/{name}']>

/** The folder that the caller believes the window shows: plugins of a folder bring servers of their own. */
type Workspace = string | null | undefined

export const listMcpServers = (api: EngineHost, workspace?: Workspace): Promise<McpServerList | null> =>
  look(api, 'GET /v1/apps/mcp/servers', { expectedWorkspace: workspace })

export const readMcpServer = (api: EngineHost, name: string) =>
  look(api, 'GET /v1/apps/mcp/servers/{name}', { params: { name } })

export const addMcpServer = async (api: EngineHost, revision: string, body: McpServerDefinition): Promise<Answer> =>
  (await ask(api, 'POST /v1/apps/mcp/servers', { body, ifMatch: revision })).answer

export const patchMcpServer = async (
  api: EngineHost,
  name: string,
  revision: string,
  body: McpServerChanges,
): Promise<Answer> =>
  (await ask(api, 'PATCH /v1/apps/mcp/servers/{name}', { params: { name }, body, ifMatch: revision })).answer

export async function setMcpServerEnabled(
  api: EngineHost,
  name: string,
  enabled: boolean,
  revision: string,
): Promise<Answer> {
  const line = enabled ? 'POST /v1/apps/mcp/servers/{name}/enable' : 'POST /v1/apps/mcp/servers/{name}/disable'
  return (await ask(api, line, { params: { name }, ifMatch: revision })).answer
}

export const removeMcpServer = async (api: EngineHost, name: string, revision: string): Promise<Answer> =>
  (await ask(api, 'DELETE /v1/apps/mcp/servers/{name}', { params: { name }, ifMatch: revision })).answer

export const listMcpImports = (api: EngineHost): Promise<McpImportList | null> => look(api, 'GET /v1/apps/mcp/imports')

export const decideMcpImport = async (
  api: EngineHost,
  revision: string,
  { id, content_hash }: Pick<McpImportCandidate, 'id' | 'content_hash'>,
  decision: 'approve' | 'decline',
): Promise<Answer> =>
  (await ask(api, 'POST /v1/apps/mcp/imports', { body: { id, content_hash, decision }, ifMatch: revision })).answer

/** `connect`: the Engine connects the server first, or all of them when none is named. */
export const listMcpTools = (api: EngineHost, connect: boolean, server?: string | null, workspace?: Workspace) =>
  look(api, 'GET /v1/apps/mcp/tools', {
    query: { connect: connect ? 'true' : null, server },
    expectedWorkspace: workspace,
  })
