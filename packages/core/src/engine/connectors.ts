/** Servers of tools that the agent can use, in the model context protocol: how each starts, what it offers, how it is now. */
import {
  anything,
  flagOrFalse,
  flagOrNull,
  flagOrTrue,
  lenient,
  listOfWords,
  orElse,
  orNull,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

/** A plugin's server as everybody names it: the length tells where the plugin's name ends. */
export const pluginServerName = (plugin: string, server: string): string =>
  `plugin-${plugin.length}-${plugin}-${server}`

const object = orNull(z.record(z.string(), z.unknown()))

const serverFields = () => ({
  name: someWords,
  /** Who brought it: a plugin, the program itself ('runtime'), or the person. */
  origin: orElse(words, 'unknown'),
  writable: flagOrFalse,
  auth_required: flagOrFalse,
  enabled: flagOrTrue,
  /** How one on this computer starts. */
  command: wordsOrNull,
  /** Where one elsewhere is. */
  url: wordsOrNull,
  connected: flagOrFalse,
  /** The Engine waits before it tries again. */
  has_connection_backoff: flagOrNull,
  last_error: wordsOrNull,
  /** When there are any, only these are on. */
  enabled_tools: listOfWords,
  disabled_tools: listOfWords,
  /** These run unasked. Without the list, no tool can be made one of them. */
  always_allow_tools: z.array(words).optional(),
})

export const McpServer = record(serverFields)
export type McpServer = z.infer<typeof McpServer>

/** Of what may be secret it has the names alone. */
export const McpServerDetail = record(() => ({
  ...serverFields(),
  revision: words,
  args: listOfWords,
  env_keys: listOfWords,
  transport: wordsOrNull,
  env_header_keys: listOfWords,
  has_bearer_token_env_var: flagOrFalse,
  credential_configured: flagOrFalse,
}))
export type McpServerDetail = z.infer<typeof McpServerDetail>

export const McpToolEntrypoint = record(() => ({ type: words, title: wordsOrNull }))

/** What a tool can show of its results. */
export const McpToolUi = record(() => ({
  resource_uri: wordsOrNull,
  visibility: listOfWords,
  entrypoints: orElse(z.array(McpToolEntrypoint), []),
}))

export const McpTool = record(() => ({
  server: words,
  name: words,
  /** As the agent calls it, and rows name it. */
  prefixed_name: wordsOrEmpty,
  description: wordsOrNull,
  input_schema: object,
  ui: orNull(McpToolUi),
}))
export type McpTool = z.infer<typeof McpTool>

export const McpConnection = record(() => ({
  server: words,
  connected: flagOrFalse,
  auth_required: flagOrFalse,
  error: wordsOrNull,
}))
export type McpConnection = z.infer<typeof McpConnection>

export const McpResource = record(() => ({ uri: words, mime_type: words, text: words, _meta: object }))
export type McpResource = z.infer<typeof McpResource>

/** Found in another program's settings. */
export const McpImportCandidate = record(() => ({
  id: words,
  name: words,
  source_kind: wordsOrEmpty,
  source_path: wordsOrEmpty,
  content_hash: words,
  transport: wordsOrEmpty,
  destination: wordsOrEmpty,
  env_keys: listOfWords,
  header_keys: listOfWords,
  hard_blocked: flagOrFalse,
  conflict: flagOrFalse,
}))
export type McpImportCandidate = z.infer<typeof McpImportCandidate>

const texts = () => z.record(z.string(), words)

/** What a server is made of; a change names only what becomes different. */
const definition = () => ({
  command: words.nullish(),
  args: z.array(words).nullish(),
  url: words.nullish(),
  transport: words.nullish(),
  /** Values may name variables of the Engine as "${NAME}". */
  env: texts().optional(),
  /** Which variable of the Engine each header is read from. */
  env_headers: texts().optional(),
  bearer_token_env_var: words.nullish(),
  enabled_tools: z.array(words).optional(),
  disabled_tools: z.array(words).optional(),
  always_allow_tools: z.array(words).optional(),
})

/** All who write name the revision that they have read, as `if-match`. */
const Saved = record(() => ({ name: words, enabled: z.boolean(), revision: words }))

export const connectorLines = {
  'GET /v1/apps/mcp/servers': {
    answer: record(() => ({ revision: words, servers: orElse(lenient(McpServer), []) })),
    often: true,
  },
  'POST /v1/apps/mcp/servers': {
    body: late(() => z.object({ ...definition(), name: words, enabled: z.boolean() })),
    answer: Saved,
  },
  'GET /v1/apps/mcp/servers/{name}': { answer: McpServerDetail },
  'PATCH /v1/apps/mcp/servers/{name}': { body: late(() => z.object(definition())), answer: Saved },
  'DELETE /v1/apps/mcp/servers/{name}': { answer: record(() => ({ revision: words })) },
  'POST /v1/apps/mcp/servers/{name}/enable': { answer: Saved },
  'POST /v1/apps/mcp/servers/{name}/disable': { answer: Saved },
  'POST /v1/apps/mcp/servers/{name}/reconnect': {
    answer: record(() => ({ ok: z.boolean(), connection: orNull(McpConnection) })),
  },
  'POST /v1/apps/mcp/servers/{name}/resources/read': {
    body: late(() => z.object({ uri: words })),
    answer: McpResource,
  },
  /** Asked by a server's own page, without the person: only what that server offers its pages. */
  'POST /v1/apps/mcp/servers/{name}/tools/call': {
    body: late(() => z.object({ tool: words, arguments: z.record(z.string(), z.unknown()) })),
    answer: record(() => ({ content: anything })),
  },
  'GET /v1/apps/mcp/tools': {
    /** `connect`: the server first, or all of them. */
    query: { connect: z.literal('true').nullish(), server: words.nullish() },
    answer: record(() => ({
      tools: orElse(lenient(McpTool), []),
      connections: orElse(lenient(McpConnection), []),
    })),
  },
  'GET /v1/apps/mcp/imports': {
    answer: record(() => ({ revision: words, candidates: orElse(lenient(McpImportCandidate), []) })),
  },
  'POST /v1/apps/mcp/imports': {
    body: late(() => z.object({ id: words, content_hash: words, decision: z.enum(['approve', 'decline']) })),
    answer: record(() => ({ revision: words })),
  },
} satisfies Lines
