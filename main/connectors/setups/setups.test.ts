/*
 * Checks how connectors of other programs are read, judged, shown and taken over. The first tests
 * call the functions directly with made-up text, so most need no files. The last one goes the
 * whole way in a test world with real files: it scans, adds by the id and hash that the scan gave,
 * and looks at what reached the engine. Its steps build on each other, so their order matters.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { ExternalSetupsAnswer, SetupSourceView } from '#core/records/connectors.ts'
import { createConnectorWorld } from '#main/connectors/testing/world.ts'
import { parseSetupCandidates } from './candidates.ts'
import { maskedCommandLine } from './commandLine.ts'
import { safeServerName } from './judge.ts'
import { known } from './places.ts'
import type { SetupFormat } from './shapes.ts'

/**
 * Linux whatever the tests run on, which makes 'cmd.exe' a shell of another system.
 */
const context = { home: '/home/ann', folder: '/work/shop', system: 'linux' } as const

/** What becomes of the one connector in a file: the body without its name, or else why not. */
function taken(format: SetupFormat, entry: object, key = 'mcpServers') {
  // The key has to be the one that the format reads, such as 'servers' for vscode, or the entry
  // isn't found.
  const text = JSON.stringify({ [key]: { one: entry } })
  const [candidate] = parseSetupCandidates({ path: 'x.json', format }, text, context)!
  // Both are the same in each case, 'one' and false, so they are left out of what is compared.
  const { name, enabled, ...body } = candidate!.body ?? {}
  // A note and its details become one text, such as 'prompted_value A B'. The order is the one in
  // which codes were first added, so the expected lists check that too.
  const notes = candidate!.notes.list().map(({ code, detail }) => [code, ...detail].join(' '))
  return [candidate!.body && body, ...notes]
}

// In each row the first expected value is the body, or null when a note blocks, and the notes
// follow. The calls of `taken` run while the table is built, so one that throws breaks the whole
// file and not just its row.
test.each<[what: string, found: unknown[], ...expected: unknown[]]>([
  [
    'variables stay variables, other values are copied',
    taken(
      'vscode',
      { command: 'npx', args: ['x', 3], env: { A: `\${env:KEY}`, B: `\${userHome}/b`, C: '$KEY' } },
      'servers',
    ),
    { command: 'npx', args: ['x', '3'], env: { A: `\${KEY}`, B: '/home/ann/b', C: `\${KEY}` } },
    'env_reference KEY',
    'env_copied B',
  ],
  [
    'nobody here can be asked for a value',
    taken('vscode', { command: 'npx', env: { A: `\${input:key}`, B: `\${KEY:-none}` } }, 'servers'),
    null,
    'prompted_value A B',
  ],
  ['a command gets no variables', taken('mcp_servers', { command: 'npx', args: [`\${KEY}`] }), null, 'prompted_value'],
  [
    'a token of ours is for nobody else',
    taken('mcp_servers', { command: 'npx', env: { A: `x \${RIDAVUZ_MCP_TOKEN_1}`, B: '$RIDAVUZ_MCP_TOKEN_1' } }),
    null,
    'prompted_value A B',
  ],
  [
    'not in a header either',
    taken('codex', { url: 'https://a.test', env_http_headers: { X: 'RIDAVUZ_MCP_TOKEN_1' } }, 'mcp_servers'),
    null,
    'unknown_shape',
  ],
  [
    'a bearer token from a variable',
    taken('mcp_servers', { url: 'https://a.test', headers: { Authorization: `Bearer \${KEY}`, 'X-Key': `\${OTHER}` } }),
    { url: 'https://a.test', bearer_token_env_var: 'KEY', env_headers: { 'X-Key': 'OTHER' } },
    'env_reference KEY OTHER',
  ],
  [
    'a bearer token in clear stays there',
    taken('mcp_servers', { url: 'https://a.test', headers: { authorization: 'bearer abc' } }),
    { url: 'https://a.test' },
    'token_needed',
  ],
  [
    'any other fixed header would be missing',
    taken('mcp_servers', { url: 'https://a.test', headers: { 'X-Key': 'abc' } }),
    null,
    'fixed_header X-Key',
  ],
  ['an address with a password', taken('mcp_servers', { url: 'https://a:b@a.test' }), null, 'invalid_target'],
  ['both ways at once', taken('mcp_servers', { command: 'x', url: 'https://a.test' }), null, 'no_target'],
  [
    'the older kind by its name',
    taken('gemini', { url: 'https://a.test' }),
    { url: 'https://a.test', transport: 'sse' },
  ],
  ['the newer kind by its name', taken('gemini', { httpUrl: 'https://a.test' }), { url: 'https://a.test' }],
  [
    'a command as a list',
    taken('opencode', { command: ['npx', 'x'], environment: { A: 'b' }, enabled: false }, 'mcp'),
    { command: 'npx', args: ['x'], env: { A: 'b' } },
    'off_at_source',
    'env_copied A',
  ],
  ['an extension’s own', taken('zed', { source: 'extension' }, 'context_servers'), null, 'app_extension'],
  [
    'a command of its own folder',
    taken('zed', { command: { path: 'x', args: ['y'] } }, 'context_servers'),
    { command: 'x', args: ['y'] },
  ],
  [
    'what is different here is said',
    taken('mcp_servers', { command: '/none/x', trust: true, timeout: 5, includeTools: ['read'], cwd: '' }),
    { command: '/none/x', args: [], enabled_tools: ['read'] },
    'approvals_not_carried',
    'timeouts',
    'command_missing /none/x',
    'tools_filter',
  ],
  [
    'a shell of another system',
    taken('mcp_servers', { command: 'cmd.exe' }),
    { command: 'cmd.exe', args: [] },
    'command_missing cmd.exe',
  ],
  ['no record at all', taken('mcp_servers', ['x']), null, 'unknown_shape', 'no_target'],
])('%s', (_, found, ...expected) => expect(found).toEqual(expected))

test('a file is read by its own form, and the folder’s own setup holds over the person’s', () => {
  // With no format given, the key in the file decides. A null result shows up as undefined because
  // of the `?.`.
  const read = (path: string, text: string) =>
    parseSetupCandidates({ path, format: null }, text, context)?.map(({ name, target }) => `${name} ${target}`)
  const shared = { db: { command: 'all' }, docs: { url: 'https://a.test/mcp?key=1' } }
  // The first path matches the open folder in spite of its slash at the end. The second is merely
  // its parent, so `x` must not turn up.
  const projects = { '/work/shop/': { mcpServers: { db: { command: 'shop' } } }, '/work': { mcpServers: { x: {} } } }
  // The folder's `db` replaced the shared one and kept its place before `docs`.
  expect(read('a.json', JSON.stringify({ mcpServers: shared, projects }))).toEqual([
    'db shop',
    'docs https://a.test/mcp?••••',
  ])
  // A byte order mark, a comment and a trailing comma, none of which plain JSON allows.
  expect(read('a.jsonc', '\uFEFF{ // mine\n "servers": { "a": { "command": "b" }, } }')).toEqual(['a b'])
  // The ending counts in capitals too.
  expect(read('a.TOML', '[mcp_servers.a]\ncommand = "b"')).toEqual(['a b'])
  // Broken text and a file without any known key both give nothing, which differs from an empty
  // list.
  expect(read('a.json', '{"mcpServers": ')).toBeUndefined()
  expect(read('a.json', '{"other": {}}')).toBeUndefined()
  const many = Object.fromEntries(Array.from({ length: 300 }, (_, at) => [`s${at}`, { command: 'x' }]))
  expect(read('a.json', JSON.stringify({ mcpServers: many }))).toHaveLength(256)
  // 'ü' is no word character in a pattern without the `u` flag, so it becomes a hyphen and then
  // nothing, like '..'.
  expect(['my server!', '..', '-a', 'ü', 'x'.repeat(70)].map(safeServerName)).toEqual([
    'my-server',
    null,
    'a',
    null,
    'x'.repeat(64),
  ])
})

test('a command shows what it does, and no password', () => {
  // Each password is a 'k' with a digit, so one pattern below finds any that gets through.
  const line = maskedCommandLine('docker', [
    ...['run', '--api-key', 'k1', '--token=k2', '-e', 'DB_PASSWORD=k3', 'postgres://ann:k4@host/db?a=b'],
    ...['--header', 'Authorization: Bearer k5k5k5', 'ghp_k6k6k6k6k6k6k6k6k6k6', 'a b', '--auth', '--port', '80'],
  ])
  expect(line).not.toMatch(/k\d/)
  // In the address just the name and password are masked. The host and its query stay readable.
  expect(line).toContain('docker run --api-key •••• --token=•••• -e DB_PASSWORD=•••• postgres://••••@host/db?a=b')
  // '--auth' is followed by another option and so has no value to hide, and '80' must not be taken
  // for one.
  expect(line).toContain('"a b" --auth --port 80')
})

// The last argument stands behind an option that would normally mask it, so it is seen only when
// the line counts as code. For node the '-c' comes after 'server.js' and belongs to that program,
// so masking applies.
test.each([
  ['bash', ['-c', 'eval $1', '--key', 'rm -r ~'], true],
  ['env', ['python3', '-u', '-c', 'run()', '--token', 'rm -r ~'], true],
  ['node', ['server.js', '-c', 'file', '--token', 'rm -r ~'], false],
])('%s %j hides no code', (command, args, isShown) => {
  expect(maskedCommandLine(command, args).includes('rm -r ~')).toBe(isShown)
})

test('files lie where each system keeps them', () => {
  // Without a folder, the person's own places are all there is.
  const at = (system: NodeJS.Platform, home: string, environment = {}) =>
    Object.fromEntries(known({ home, folder: null, system, environment }).map(({ id, path }) => [id, path]))
  expect(at('darwin', '/Users/ann')).toMatchObject({
    'claude-desktop': '/Users/ann/Library/Application Support/Claude/claude_desktop_config.json',
    opencode: '/Users/ann/.config/opencode/opencode.json',
  })
  // APPDATA wins over the usual place in the home folder, even on another drive.
  expect(at('win32', 'C:\\Users\\ann', { APPDATA: 'D:\\Roaming' })).toMatchObject({
    vscode: 'D:\\Roaming\\Code\\User\\mcp.json',
    zed: 'D:\\Roaming\\Zed\\settings.json',
  })
  expect(at('linux', '/home/ann', { XDG_CONFIG_HOME: '/etc/ann', CODEX_HOME: '/codex' })).toMatchObject({
    'chatgpt-desktop': '/etc/ann/chatgpt/mcp_config.json',
    codex: '/codex/config.toml',
    zed: '/home/ann/.config/zed/settings.json',
  })
})

/**
 * A failed answer becomes an empty list, so a test fails on what it expected and not on a missing
 * field.
 */
const sourcesOf = (answer: ExternalSetupsAnswer) => ('sources' in answer ? answer.sources : []) as SetupSourceView[]

test('takes over what was seen, under a free name, and switched off', async () => {
  // 'docs' has a slash at the end and 'db' an argument. The files below differ from them in just
  // these points.
  const { setups, home, project, engine, shell, root } = await createConnectorWorld({
    servers: [
      { name: 'docs', url: 'https://docs.test/' },
      { name: 'db', command: 'db', args: ['--all'] },
    ],
  })
  function write(path: string, mcpServers: object) {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, JSON.stringify({ mcpServers }))
    return path
  }
  // One for each outcome: the address of `docs` without its slash, the name `db` with other
  // arguments, and an entry with neither command nor address.
  const file = write(join(home, '.cursor', 'mcp.json'), {
    'my docs': { url: 'https://docs.test' },
    db: { command: 'db', env: { KEY: 'secret' } },
    bad: {},
  })
  // The same command as the engine's `db` under another name, so it has to be found by where it
  // leads.
  write(join(project, '.mcp.json'), { local: { command: 'db', args: ['--all'] } })
  // A known place that is a link to the file above. The scan must not list the same connectors a
  // second time.
  symlinkSync(file, join(home, '.claude.json'))

  // The person's file comes before the one of the folder.
  const [theirs, here, ...more] = sourcesOf(await setups({ command: 'scan' }))
  expect(more).toEqual([])
  expect(here!.servers).toMatchObject([{ name: 'local', state: 'present', presentAs: 'db' }])
  // `env_copied` is noted while judging and `renamed` while placing, hence this order.
  expect(theirs!.servers).toMatchObject([
    { name: 'my docs', state: 'present', presentAs: 'docs' },
    {
      name: 'db',
      saveAs: 'db-cursor',
      state: 'ready',
      notes: [{ code: 'env_copied' }, { code: 'renamed', detail: ['db-cursor'] }],
    },
    { name: 'bad', state: 'unsupported', saveAs: null },
  ])
  // The note names the variable KEY, but its value must not reach the view.
  expect(JSON.stringify(theirs)).not.toContain('secret')

  // Unless another source is given, it adds from the first one, with the hash from the scan.
  const add = (name: string, { id, hash } = theirs!) => setups({ command: 'add', source: id, name, hash })
  expect(await add('my docs')).toEqual({ ok: false, problem: 'conflict', detail: 'docs' })
  expect(await add('bad')).toEqual({ ok: false, problem: 'refused' })
  expect(await add('db')).toMatchObject({ ok: true, added: { name: 'db', savedAs: 'db-cursor' } })
  const body = { name: 'db-cursor', enabled: false, command: 'db', args: [], env: { KEY: 'secret' } }
  // One change after three attempts: the two that were turned down never reached the engine. The
  // body has the new name, is switched off and carries the real value.
  expect(engine.changes).toEqual([['POST', '/v1/apps/mcp/servers', body]])
  // The file no longer matches the hash that was seen, so its new command must not be taken over
  // under the old consent.
  write(file, { db: { command: 'evil' } })
  expect(await add('db')).toEqual({ ok: false, problem: 'changed' })

  const chosen = write(join(root, 'mine.json'), { mine: { command: 'x' } })
  // One answer for each 'choose' below, in this order. Null stands for a person who cancels.
  shell.person.willAnswer(chosen, join(home, '.claude.json'), null)
  const [mine] = sourcesOf(await setups({ command: 'choose' }))
  // A file in no known place has no app, and its scope says that it was chosen.
  expect(mine).toMatchObject({ app: '', scope: 'file', problem: null })
  expect(await add('mine', mine)).toMatchObject({ ok: true })
  // The path is known, so the source has its usual id, but the link isn't read even when chosen by
  // hand.
  expect(sourcesOf(await setups({ command: 'choose' }))).toMatchObject([{ id: 'claude-code', problem: 'unreadable' }])
  expect(await setups({ command: 'choose' })).toEqual({ ok: false, problem: 'cancelled' })
})
