/*
 * Pins down which pasted setups can be added in one step. The first two tables try the command and
 * address rules alone, each accepted form beside near misses. The later ones give whole texts to
 * parsePortableMcpConfig, which answers with a list of rows, or with null when it refuses the text
 * altogether. A single server that can't be added directly still gets a row, with a null
 * destination.
 */
import { expect, test } from 'vitest'
import { PORTABLE_TEXT_LIMIT, parsePortableMcpConfig } from './parsePortableMcpConfig.ts'
import { checkImportCommand, checkImportUrl } from './rules.ts'

// A bare program passes with no arguments, as my-server does, but with arguments it has to be in
// the table of known programs, so bash is refused. The path and .cmd are dropped for that lookup,
// which makes C:\Tools\npx.cmd count as npx. ../a fails because a folder must begin at a root.
test.each<[line: string, isAccepted: boolean]>([
  ['my-server', true],
  ['npx -y @scope/pkg@1.2', true],
  ['npx -y pkg --flag', false],
  ['npx -y @modelcontextprotocol/server-filesystem /home/a /tmp', true],
  ['npx -y @modelcontextprotocol/server-filesystem ../a', false],
  ['npx -y -c', false],
  ['C:\\Tools\\npx.cmd pkg', true],
  ['pnpm dlx pkg', true],
  ['pnpm exec pkg', false],
  ['uvx pkg==1.0', true],
  ['uvx pkg other', false],
  ['python3 /srv/run.py', true],
  ['python run.py', false],
  ['python -c', false],
  ['docker run -i --rm org/image:1', true],
  ['docker run -v image', false],
  ['docker run', false],
  ['bash /tmp/x.sh', false],
  ['./server', false],
])('the command %s: %s', (line, isAccepted) => {
  const [command = '', ...args] = line.split(' ')
  // An accepted command comes back exactly as it was written, path and extension included; the
  // shortened name serves the lookup only.
  expect(checkImportCommand(command, args)).toEqual(isAccepted ? { command, args } : null)
})

// Plain http passes for loopback hosts only. %2e%2e has to be refused in the raw text, since URL
// parsing would resolve it and leave an innocent-looking path.
test.each([
  ['https://a.b/mcp', true],
  ['http://localhost:3000/mcp', true],
  ['http://a.b/mcp', false],
  ['https://a.b/mcp?key=1', false],
  ['https://u:p@a.b/', false],
  ['https://a.b/%2e%2e/x', false],
  ['file:///etc/passwd', false],
])('the address %s: %s', (url, isAccepted) => expect(checkImportUrl(url, false) !== null).toBe(isAccepted))

const json = (section: string, entry: unknown, name = 'a') => JSON.stringify({ [section]: { [name]: entry } })
const one = { command: 'npx', args: ['-y', 'pkg'] }

// toMatchObject wants exactly one row for each text, but compares only the fields given here. The
// long name has 65 characters, one more than PORTABLE_NAME_RULE takes.
test.each<[name: string, text: string, row: object]>([
  ['an empty env', json('mcpServers', { ...one, env: {} }), { name: 'a', destination: one }],
  ['secrets', json('mcpServers', { ...one, env: { KEY: 'x' } }), { destination: null, credentialSetup: true }],
  [
    'a token in an argument',
    json('mcpServers', { command: 'x', args: [`ghp_${'a'.repeat(9)}`] }),
    { destination: null },
  ],
  ['an unknown setting', json('servers', { ...one, cwd: '/' }), { destination: null, credentialSetup: false }],
  ['a long name', json('servers', one, 'a'.repeat(65)), { name: null, destination: null }],
  ['the old way', json('servers', { url: 'https://a.b/x', type: 'sse' }), { destination: { transport: 'sse' } }],
  [
    'a nested list',
    json('mcp', { a: { type: 'local', command: ['uvx', 'b'] } }, 'servers'),
    { name: 'a', destination: {} },
  ],
  ['some tools', json('servers', { ...one, tools: ['b'] }), { destination: { enabled_tools: ['b'] } }],
  ['all tools', json('servers', { ...one, tools: ['*'] }), { destination: one }],
  [
    'its own list of tools in TOML',
    '[mcp_servers.a]\ncommand = "b"\nenabled_tools = ["c"]\ntools = ["d"]',
    { destination: { enabled_tools: ['c'] } },
  ],
])('%s', (_, text, row) => expect(parsePortableMcpConfig(text)).toMatchObject([row]))

// The text that is too long is valid JSON followed by spaces, so nothing but its length can be the
// reason for null.
test.each([
  ['two sections', JSON.stringify({ mcpServers: { a: one }, servers: { b: one } })],
  ['another key', JSON.stringify({ mcpServers: { a: one }, hooks: {} })],
  [
    'too many',
    JSON.stringify({ servers: Object.fromEntries(Array.from({ length: 129 }, (_, at) => [`a${at}`, one])) }),
  ],
  ['none', '{"servers":{}}'],
  ['too long', `${json('servers', one)}${' '.repeat(PORTABLE_TEXT_LIMIT)}`],
  ['no setup', 'hello'],
])('refused as a whole: %s', (_, text) => expect(parsePortableMcpConfig(text)).toBeNull())

test('a schema beside the servers is fine', () => {
  expect(parsePortableMcpConfig(JSON.stringify({ $schema: 'x', mcpServers: { a: one } }))).toHaveLength(1)
})
