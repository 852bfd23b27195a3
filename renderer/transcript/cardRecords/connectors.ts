/** Which outside service a failed call was talking to, and whether it wants the person to sign in. */
import { type Fields, firstWritten } from './cards.ts'

export const KNOWN_SERVICE_WORDS = [
  ...['linear', 'github', 'slack', 'notion', 'figma', 'sentry', 'jira', 'atlassian', 'google', 'gmail', 'gdrive'],
  ...['discord', 'telegram', 'asana', 'clickup', 'cloudflare', 'netlify', 'stripe', 'supabase', 'datadog'],
  ...['pagerduty', 'openai', 'anthropic', 'chatgpt'],
]

/**
 * Each word must stand alone: "slack" is found in "Slack: 401" but not in "slackline".
 */
const serviceWords = KNOWN_SERVICE_WORDS.map((word) => ({ word, shape: new RegExp(`\\b${word}\\b`, 'i') }))
const modelProviders = new Set(['openai', 'anthropic', 'chatgpt'])

/** What stands before "/" or ":" in the names of the Engine's own tools. */
const ownServers = new Set(['agents', 'web', 'file', 'git', 'bash', 'exec'])

/**
 * Names are put in lower case before they are looked up here, so an entry with a capital would
 * match nothing.
 */
const builtInTools = new Set([
  ...['bash', 'exec_shell', 'run_command', 'shell', 'setup', 'run_tests', 'run_verifiers'],
  ...['read', 'read_file', 'write', 'write_file', 'edit', 'edit_file', 'create_file', 'file', 'file_change'],
  ...['grep', 'grep_search', 'glob', 'find_by_name', 'list_dir', 'cargo', 'npm', 'pnpm', 'yarn', 'git'],
  ...['web_search', 'search_web', 'read_url_content'],
])

/**
 * One of these phrases anywhere in the text is enough. The tail after "oauth" is optional, so the
 * bare word counts too, while "401" must stand alone and is not found in "4012".
 */
export const authenticationFailed = new RegExp(
  `\\b(?:${[
    '401|unauthorized|unauthenticated|authentication required|auth[_ -]required',
    'oauth(?:[_ -](?:required|token|flow|error))?',
    'sign[ -]?in required|needs? sign[ -]?in|not connected',
    'missing (?:api[_ -]?key|token|credentials?)|invalid (?:api[_ -]?key|token|credentials?)',
    'token expired|connect (?:\\S+ ){1,3}to continue|credentials? required',
  ].join('|')})\\b`,
  'i',
)

/**
 * There is no word end here, so "connectors" and "MCP servers" count as well.
 */
const namesService = /\b(?:model provider|provider authentication|mcp server|connector)/i

/**
 * "mcp__linear__list" and "linear/list" both give "linear", and "git:status" gives null because
 * git is one of the Engine's own. Something must follow the separator, so "linear:" alone names no
 * server. The server keeps its spelling; it is put in lower case just for the comparison.
 */
function serverOfTool(name: string): string | null {
  const [, server] = /^mcp__(.+?)__/.exec(name) ?? /^([^/:\s]+)[/:]./.exec(name) ?? []
  return server && !ownServers.has(server.toLowerCase()) ? server : null
}

/** Of a call that is no command. */
export function isConnectorTool(kind: string, name: string, text: string): boolean {
  // Built-in names are ruled out first, so even an "mcp_tool_call" by the name of "grep" is no
  // connector.
  if (kind === 'file_change' || builtInTools.has(name.toLowerCase())) return false
  if (kind === 'mcp_tool_call' || /^(?:mcp__.+?__|plugin-\d+-)/.test(name) || serverOfTool(name)) return true
  // An error may come without a tool name, so here its wording has to show that a service was
  // meant.
  return kind === 'error' && namesService.test(text)
}

/**
 * Either the flag or one written field will do; connectorOfTool may still find no name when just
 * the flag is set.
 */
export const namesConnector = (told: Fields): boolean =>
  told.auth_required === true ||
  firstWritten(told.connector, told.server, told.mcp_server, told.provider_id, told.provider) !== ''

/** A plugin's server is "plugin-12-tracker-issues"; the person knows it as "issues". */
const withoutPlugin = (server: string) => /^plugin-\d+-.+-([^-]+)$/.exec(server)?.[1] ?? server

/**
 * Goes from the surest source to the weakest: a named connector or server, a provider id, the
 * server within the tool's name, and last a known word in name or text. Null means that none of
 * them gave a name, and then no connection card is made.
 */
export function connectorOfTool(
  name: string,
  told: Fields,
  text: string,
): { connector: string; providerId?: string } | null {
  const named = firstWritten(told.connector, told.server, told.mcp_server)
  if (named) return { connector: withoutPlugin(named) }
  const providerId = firstWritten(told.provider_id, told.provider)
  if (providerId) return { connector: providerId, providerId }
  const server = serverOfTool(name)
  if (server) return { connector: withoutPlugin(server) }
  const all = `${name} ${text}`
  // The order of KNOWN_SERVICE_WORDS decides, not the order in the text: "slack failed after
  // github" gives "github".
  const word = serviceWords.find(({ shape }) => shape.test(all))?.word
  if (!word) return null
  // A model provider's word serves as its provider id too; other services get a name alone.
  return modelProviders.has(word) ? { connector: word, providerId: word } : { connector: word }
}
