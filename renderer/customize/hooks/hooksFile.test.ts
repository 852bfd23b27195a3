/*
 * Holds edits of a hooks file against the exact text expected, so that a lost comment or a moved
 * key shows up. One sample file goes through a table of single changes, each starting from the
 * same untouched text. The other cases use short texts to pin down line endings, unreadable
 * entries and the word shown for a matcher.
 */
import { expect, test } from 'vitest'
import { changeHooksText, type HookChange } from './changeHooksText.ts'
import { type HookForm, hookMatcherText, parseHooksFile } from './hooksFile.ts'

/**
 * The [[hooks]] and # lines inside the second command are part of a string and must not be taken
 * for a header or a comment. 9007199254740993 is 2^53 + 1, which a plain number can't hold.
 */
const file = `# Ours
title = "x"

[[hooks]]
name = "Format" # quick
event = "tool_call_after" # each time
command = 'npx fmt "$F"'
timeout_secs = 5

# Nobody pushes on Fridays
[[hooks]] # by Ada
command = """
[[hooks]]
# no comment
"""
matcher = "bash"
since = 2024-05-01

[[hooks]]
event = "turn_end"
command = "beep"
[hooks.condition]
type = "mode"
mode = "plan"

[other]
big = 9007199254740993
half = 5.0
`
/**
 * The index into the result equals the hook's place in the file only because the three hooks here
 * can all be read.
 */
const formOf = (at: number, changes: Partial<HookForm> = {}): HookForm => ({
  ...parseHooksFile(file)![at]!,
  ...changes,
})
const without = (text: string, part: string) => text.replace(part, '')

// A change with both at and form edits a hook, at alone deletes it, and form alone adds one.
test.each<[name: string, change: HookChange, changed: string]>([
  [
    'a line with the comment behind it',
    { at: 0, form: formOf(0, { event: 'turn_end', name: '' }) },
    without(file, 'name = "Format" # quick\n').replace('"tool_call_after"', '"turn_end"'),
  ],
  [
    'another condition in place of the older form',
    { at: 1, form: formOf(1, { matcher: 'exec_shell' }) },
    without(file, 'matcher = "bash"\n').replace(
      '[[hooks]] # by Ada\ncommand = """',
      '[[hooks]] # by Ada\nevent = "tool_call_before"\ncondition = { type = "tool_name", name = "exec_shell" }\ncommand = """',
    ),
  ],
  [
    'no condition any more',
    { at: 2, form: formOf(2, { matcher: ' ' }) },
    without(file, '[hooks.condition]\ntype = "mode"\nmode = "plan"\n'),
  ],
  [
    'a command that was written over several lines',
    { at: 1, form: formOf(1, { command: 'no "push"' }) },
    file.replace(/command = """[\s\S]*?"""/, 'event = "tool_call_before"\ncommand = "no \\"push\\""'),
  ],
  ['one hook less', { at: 0 }, file.replace(/\[\[hooks\]\]\nname[\s\S]*?5\n\n/, '')],
  [
    'one hook more',
    { form: { name: ' ', event: 'turn_end', matcher: '', command: 'beep' } },
    `${file}\n[[hooks]]\nevent = "turn_end"\ncommand = "beep"\n`,
  ],
])('%s, and all else stays as it was written', (_, change, changed) => {
  expect(changeHooksText(file, change)).toBe(changed)
})

test('the last hook leaves an empty file, and a list on one line is written anew', () => {
  expect(changeHooksText('[[hooks]]\r\ncommand = "a"\r\n', { at: 0 })).toBe('')
  const form = { name: '', event: 'turn_end', matcher: '', command: 'b' }
  const listed = changeHooksText('hooks = [3, { command = "a", x = 1 }]\r\n', { form })
  expect(parseHooksFile(listed)?.map(({ command }) => command)).toEqual(['a', 'b'])
  // A line feed without a carriage return before it would mean that the file's CRLF endings were
  // lost.
  expect(listed).not.toMatch(/[^\r]\n/)
})

test('what can’t be read is no hook, and keeps its place', () => {
  // The 3 is no table and the second entry has neither event nor command, so only the third is
  // left, still with at 2. Its background is 1, not true, and so reads as false.
  const read = parseHooksFile('hooks = [3, { name = "x" }, { command = "a", timeout_secs = 4, background = 1 }]')
  expect(read).toEqual([
    { at: 2, name: '', event: 'tool_call_before', matcher: '', command: 'a', background: false, timeout_secs: 4 },
  ])
  expect([parseHooksFile('hooks = ['), parseHooksFile('')]).toEqual([null, []])
})

// A matcher goes before a condition unless it is blank. Objects inherit a property named
// constructor, so that type checks that only own keys of the table count.
test.each([
  [{ matcher: ' a ', condition: { type: 'mode', mode: 'b' } }, 'a'],
  [{ matcher: ' ', condition: { type: 'tool_category', category: ' b ' } }, 'b'],
  [{ condition: { type: 'constructor', name: 'c' } }, ''],
  [{ condition: [{ type: 'tool_name', name: 'c' }] }, ''],
])('%j is for "%s"', (hook, text) => expect(hookMatcherText(hook)).toBe(text))
