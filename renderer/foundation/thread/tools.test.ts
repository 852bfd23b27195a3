/*
 * Checks what is read off a single item of the Engine: the tool's one name, its category, whether
 * a source failed to load, and the paths, hosts and servers in its texts. Items are parsed by the
 * real schema, with the tool's input as JSON text in the metadata, as the functions expect it. The
 * last table checks what a runtime's description says about access.
 */
import { expect, test } from 'vitest'
import { EngineItem } from '#core/engine/conversation.ts'
import { summarizeRuntimeAccess } from './runtimeAccess.ts'
import { itemOf } from './testing/story.ts'
import {
  changedFilePath,
  fileBaseName,
  isAgentPollCall,
  isSourceUnavailable,
  normalizeToolName,
  shortPath,
  splitMcpToolName,
  toolCategory,
  urlHost,
} from './tools.ts'

const item = (fields: object) => EngineItem.parse(itemOf('i1', { status: 'completed', ...fields }))
/**
 * `fields` comes last, so a test can make the call another kind or let it fail.
 */
const call = (tool_name: string, input: object = {}, fields: object = {}) =>
  item({ metadata: { tool_name, tool_input: JSON.stringify(input) }, ...fields })

// The action is trimmed and lowercased, the name is not: "File" is a group, "file" isn't. An
// action that the group doesn't know leaves the name as it was. "constructor" finds nothing
// because the lookups are Maps, not plain objects.
test.each([
  ['read', {}, 'read_file'],
  ['Bash', { action: ' Wait ' }, 'exec_shell_wait'],
  ['File', {}, 'read_file'],
  ['file', { action: 'list' }, 'file'],
  ['Git', { action: 'push' }, 'Git'],
  ['constructor', { action: 'run' }, 'constructor'],
])('%s with %o is %s', (name, input, canonical) => {
  expect(normalizeToolName(name, input)).toBe(canonical)
})

test.each([
  [call('web.run', { search_query: [{ q: 'x' }] }), 'search'],
  [call('web.run', { open: [{}], search_query: null }), 'browse'],
  [call('todo_write', {}, { kind: 'file_change' }), 'other'],
  [item({ kind: 'file_change' }), 'write'],
  [item({ kind: 'command_execution' }), 'run'],
  [call('File', { action: 'search_content' }), 'explore'],
  [call('mcp_x_y'), 'other'],
  [item({ kind: 'status' }), null],
])('%o is of category %s', (item, category) => {
  expect(toolCategory(item)).toBe(category)
})

// A word like "policy" outweighs the network error beside it. A status must stand alone as three
// digits, so the 503 within 12503 doesn't count. Only the first 600 characters are read, which
// leaves out the last "timed out".
test.each([
  ['error sending request', true],
  ['error sending request: blocked by policy', false],
  ['status 503', true],
  ['status 200 after 12503 ms', false],
  ['no such thing', false],
  [`${'x'.repeat(600)} timed out`, false],
])('A search that failed with "%s" didn’t load: %s', (summary, expected) => {
  expect(isSourceUnavailable(call('web_search', {}, { status: 'failed', summary }))).toBe(expected)
  // The same text from a shell command is a failure of the command, not of a source.
  expect(isSourceUnavailable(call('exec_shell', {}, { status: 'failed', summary }))).toBe(false)
  expect(isSourceUnavailable(call('web_search', {}, { summary }))).toBe(false)
})

test('Paths, hosts and names are read off what agents write', () => {
  // Nothing is left of "/" once its slash is cut off, so the path itself is given back.
  expect(['C:\\a\\b\\c.ts', '/', '/a/', 'a//b', ' '].map(shortPath)).toEqual(['b/c.ts', '/', 'a', 'a/b', ''])
  expect(['/a/b/', 'c.ts', '/'].map(fileBaseName)).toEqual(['b', 'c.ts', '/'])
  expect(['https://me@Host.dev:80/x', 'http://', 'ftp://a', 'https://a?b'].map(urlHost)).toEqual([
    'host.dev',
    null,
    null,
    'a',
  ])
  // The server's name ends at the first underscore, the tool's may contain more. If either is
  // empty, it is no such name.
  expect(['mcp_git_open_issue', 'mcp_git_', 'mcp__git', 'git_open'].map(splitMcpToolName)).toEqual([
    { server: 'git', tool: 'open_issue' },
    null,
    null,
    null,
  ])
  // A blank `path` is passed over for the next field, and the result is trimmed.
  expect(changedFilePath(call('edit_file', { path: ' ', file_path: ' a.ts ' }, { kind: 'file_change' }))).toBe('a.ts')
  expect(changedFilePath(item({ kind: 'file_change', artifact_refs: ['b.ts'] }))).toBe('b.ts')
  expect([call('agents/peek'), call('agent', { action: 'wait' }), call('agent', {})].map(isAgentPollCall)).toEqual([
    true,
    true,
    false,
  ])
})

const nothing = { commands: 'none', files: 'none', browser: 'none', desktop: 'none' }

// In these cases a denied "*" or an empty explicit list closes everything, even with a full shell.
// A blank workspace gives way to the manifest's `cwd`, and a spec that is no object tells nothing.
test.each([
  [{ workspace: ' ', launch_manifest: { cwd: '/repo' } }, '/repo', {}],
  [{ runtime_profile: { denied_tools: ['x', '*'], shell: 'full' } }, null, nothing],
  [{ tool_profile: { explicit: [] } }, null, nothing],
  [{ runtime_profile: { shell: 'full', permissions: { write: true } } }, null, { commands: 'policy', files: 'policy' }],
  [
    { runtime_profile: { shell: 'full', tools: { explicit: ['a'] }, permissions: { write: false } } },
    null,
    { files: 'read' },
  ],
  [
    { runtime_profile: { shell: 'all', denied_tools: 'none', permissions: { write: true } } },
    null,
    { files: 'policy' },
  ],
  ['nothing', null, {}],
])('%o gives access to %s as %o', (spec, workspace, access) => {
  // `toEqual` passes over undefined fields, so an access that is undefined counts as left out.
  expect(summarizeRuntimeAccess(spec)).toEqual({ workspace, access })
})
