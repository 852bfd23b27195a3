/** What this platform knows of the public registry of tool servers: some that need no key. */
import type { RegistryEntry, RegistryPage } from '#core/records/mcpRegistry.ts'
import { ok, type Route } from '#platform/http/route.ts'

/**
 * The transports are derived from the configs, one for each and in the same order, so the two
 * can't disagree. A config with a `url` gives its type, one with a command gives `stdio`: Context7
 * has both and gets `http`, `stdio`. Without configs the list is empty, as for Files.
 */
const entry = (
  name: string,
  title: string,
  description: string,
  ...configs: RegistryEntry['configs']
): RegistryEntry => ({
  ...{ name, title, description, configs, version: 'latest' },
  transports: configs.map((config) => ('url' in config ? config.type : 'stdio')),
})
/**
 * `-y` lets npx fetch the package without asking, as nobody may be there to answer.
 */
const npx = (name: string) => ({ command: 'npx' as const, args: ['-y', name] })
const uvx = (name: string) => ({ command: 'uvx' as const, args: [name] })
const http = (url: string) => ({ url, type: 'http' as const })

/**
 * Answers keep the order of this list.
 */
const entries: readonly RegistryEntry[] = [
  entry(
    'io.github.upstash/context7',
    'Context7',
    'Documentation of libraries, for the version that is used.',
    ...[http('https://mcp.context7.com/mcp'), npx('@upstash/context7-mcp')],
  ),
  entry(
    'ai.exa/exa',
    'Exa',
    'Searches the web and reads its pages.',
    ...[http('https://mcp.exa.ai/mcp'), npx('exa-mcp-server')],
  ),
  entry(
    'io.github.modelcontextprotocol/everything',
    'Everything',
    'Shows all that the protocol can do.',
    npx('@modelcontextprotocol/server-everything'),
  ),
  entry(
    'io.github.modelcontextprotocol/memory',
    'Memory',
    'Remembers facts as a graph of what belongs together.',
    npx('@modelcontextprotocol/server-memory'),
  ),
  entry(
    'io.github.modelcontextprotocol/sequential-thinking',
    'Sequential thinking',
    'Thinks a hard question through, step by step.',
    npx('@modelcontextprotocol/server-sequential-thinking'),
  ),
  entry('io.github.modelcontextprotocol/time', 'Time', 'Tells and converts times.', uvx('mcp-server-time')),
  entry('io.github.modelcontextprotocol/fetch', 'Fetch', 'Reads pages of the web as text.', uvx('mcp-server-fetch')),
  entry('io.github.modelcontextprotocol/git', 'Git', 'Reads and changes repositories.', uvx('mcp-server-git')),
  entry(
    'io.github.modelcontextprotocol/filesystem',
    'Files',
    'Reads and writes files in the folders that it is given.',
  ),
]

export const registryRoute: Route = {
  method: 'GET',
  path: '/api/plugins/mcp-registry',
  handle({ query }) {
    // Without a search this is the empty string, which every entry contains, so the whole list is
    // found.
    const words = (query.get('search') ?? '').toLowerCase()
    // Name and title are searched as one text in lower case: 'CONTEXT7' finds the entry by either.
    // The description isn't searched.
    const found = entries.filter(({ name, title }) => `${name} ${title}`.toLowerCase().includes(words))
    // Everything fits on one page, so there is no next cursor.
    return ok({ entries: found, nextCursor: null } satisfies RegistryPage)
  },
}
