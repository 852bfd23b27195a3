/*
 * Pins down how a repository's setup commands are read, from the text of the manifest to the
 * choice between its two files, and that a folder keeps its port. The parser is called directly
 * with valid and faulty texts; the choice is tested through a fake host that serves the files by
 * name.
 */
import { expect, it } from 'vitest'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { readWorktreeSetupCommands } from './commands.ts'
import { workspacePort } from './environment.ts'
import { parseWorktreesManifest } from './manifest.ts'

// No platform is given, so `unix` applies and `"c"` is left out. A string in single quotes keeps
// its backslash, and the last row shows that the order in the file doesn't matter.
it.each<[string, string[]]>([
  ['', []],
  ['\uFEFF# nothing\r\n\r\n', []],
  ['setup = ["a"]\nsetup_unix=[\'b\\u\']\nsetup_windows = ["c"]', ['a', 'b\\u']],
  ['setup = [ # first\n  "a \\"x\\"\\t",\n\n  "b", # last\n] # end', ['a "x"\t', 'b']],
  ['setup_unix = ["b"]\nsetup = ["a"]', ['a', 'b']],
])('reads %j', (text, commands) => expect(parseWorktreesManifest(text)).toEqual({ ok: true, commands }))

/**
 * JSON writes an array that is also valid in the manifest. Two of them make 18 commands, over the
 * limit of 16, though either alone would pass.
 */
const nine = JSON.stringify(Array(9).fill('x'))

// The columns are text, line, key and message. The last text has 32,769 characters of two bytes
// each, so 65,538 bytes against a limit of 65,536.
it.each([
  ['\n[setup]', 2, null, 'Expected a key name (setup, setup_unix, or setup_windows).'],
  ['a.b = []', 1, 'a', 'Expected "=" after key "a".'],
  ['setup = "a"', 1, 'setup', 'Invalid string array for key "setup".'],
  ['setup = ["\\u0041"]', 1, 'setup', 'Invalid string array for key "setup".'],
  ['setup = ["a" "b"]', 1, 'setup', 'Invalid string array for key "setup".'],
  ['setup = [" "]', 1, 'setup', 'Invalid string array for key "setup".'],
  ['setup = ["a",\n', 2, 'setup', 'Invalid string array for key "setup".'],
  [`setup = ${nine}\n\nsetup_unix = ${nine}`, 3, 'setup_unix', 'Too many setup commands (maximum 16).'],
  ['setup = []\nsetup = []', 2, 'setup', 'Duplicate key "setup".'],
  ['run = ["a"]', 1, 'run', 'Unknown key "run".'],
  ['setup = [] x', 1, 'setup', 'Unexpected trailing characters after "setup".'],
  ['ä'.repeat(32_769), 1, null, 'Manifest exceeds 64 KiB limit.'],
])('tells what is wrong with %.40j', (text, line, key, message) =>
  expect(parseWorktreesManifest(text)).toEqual({ ok: false, line, key, message }),
)

it.each([
  ['the first file', { toml: 'setup = ["a"]', json: '{"setup":"b"}' }, { source: 'worktrees.toml', commands: ['a'] }],
  [
    'the other where the first says nothing',
    { toml: '#', json: '{"setup":"b "}' },
    { source: 'scripts.json', commands: ['b '] },
  ],
  ['a fault in the first', { toml: 'x', json: '{"setup":"b"}' }, { source: 'worktrees.toml', error: { line: 1 } }],
  ['nothing where there is only space', { json: '{"setup":" "}' }, null],
  ['nothing where the other can’t be read', { json: '{"setup":1}' }, null],
])('takes %s', async (_, files: { toml?: string; json?: string }, commands) => {
  const { host } = createFakeHost((_, line) => {
    // A file left out of the row is answered with 404, as in a repository that doesn't have it.
    const content = /worktrees\.toml/.test(line) ? files.toml : files.json
    return content === undefined ? refusal(404) : ok({ content, encoding: 'utf-8' })
  })
  const read = await readWorktreeSetupCommands(host, 't')
  // Compares just the fields that are given, so the row with a fault checks the line and not the
  // message. Null is no object to match and needs its own check.
  if (commands) expect(read).toMatchObject(commands)
  else expect(read).toBeNull()
})

it('gives each folder the same port every time', () => {
  // Capitals make a different folder. `map` also hands over the index, which `workspacePort`
  // doesn't take.
  const ports = ['/w/a', '/w/A', '/w/a'].map(workspacePort)
  expect(ports).toEqual([43350, 61430, 43350])
})
