/*
 * Feeds made-up tool calls to the functions that describe a call in the transcript, and compares
 * the counts or short texts they give. Line counts are tried from several sources, then at the
 * size where the exact comparison ends. The rest covers the state word, the address of a browsing
 * call, the parameters, and the one line shown of a running call or an output.
 */
import { expect, test } from 'vitest'
import type { EngineItem } from '#core/engine/conversation.ts'
import { call, rowOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { lineChangeCounts, toolLineCounts } from './lineCounts.ts'
import { browseTarget, firstOutputLine, liveSubcall, toolParametersText, toolStateWord } from './toolFacts.ts'

const patch = '--- a/x\n+++ b/x\n@@ -1 +1,2 @@\n-a\n+b\n+c'
const token = `ghp_${'a'.repeat(30)}`

// In the reordered row only b and c keep their order, so two of four lines are common: +2 -2. In
// the doubled row the equal start is cut off first, which leaves one new line.
test.each<[string, object, Partial<EngineItem>, string]>([
  ['what the Engine counted wins, even nothing', { patch }, { metadata: { lines_added: 0, lines_removed: 0 } }, ''],
  ['fractions are cut, nonsense is left out', {}, { metadata: { additions: 3.7, deletions: -1 } }, '+3 -0'],
  ['a patch in the output, without its header', { content: 'x' }, { detail: patch }, '+2 -1'],
  ['a list in the output is no patch', { content: 'x\ny\n' }, { detail: '- a\n- b' }, '+2 -0'],
  ['one line of three', { old_string: 'a\nb\nc', new_string: 'a\r\nB\r\nc' }, {}, '+1 -1'],
  ['a line that is doubled', { old_str: 'a\na', new_str: 'a\na\na' }, {}, '+1 -0'],
  ['lines in another order', { oldText: 'a\nb\nc\nd', newText: 'd\nb\nc\na' }, {}, '+2 -2'],
  ['out of nothing', { old_string: '', new_string: 'a\nb' }, {}, '+2 -0'],
  ['no change', { old_string: 'a', new_string: 'a', content: 'x' }, {}, ''],
  ['a lone line break is a line', { content: '\n' }, {}, '+1 -0'],
])('lines of a write: %s', (_, input, more, expected) => {
  const counts = toolLineCounts(call('edit_file', { ...input }, more), more.detail ?? null)
  expect(counts ? `+${counts.added} -${counts.removed}` : '').toBe(expected)
})

test('a very large edit counts moved lines as unchanged', () => {
  const reversed = (count: number) => {
    const lines = Array.from({ length: count }, (_, n) => n)
    return lineChangeCounts(lines.join('\n'), lines.toReversed().join('\n'))
  }
  // 500 × 500 is just the 250,000 cells still compared exactly: two reversed lists share one line
  // in order, so 499 changed. 502 × 502 is above that; there each line is matched whatever its
  // place, and no change is left.
  expect([reversed(500), reversed(502)]).toEqual([{ added: 499, removed: 499 }, null])
})

// A blocked call counts as not run, unless an exit code shows that it did run. An exit code of 0
// doesn't explain a failure, so the word is plain Error.
test.each<[Partial<EngineItem>, string | null]>([
  [{ status: 'failed', summary: 'BLOCKED: no' }, "resting Didn't run"],
  [{ status: 'failed', summary: 'BLOCKED: no', metadata: { exit_code: 2 } }, 'blocked Exit code 2'],
  [{ status: 'failed', summary: "Tool 'exec_shell' is not available in Plan mode" }, "resting Didn't run"],
  [{ status: 'failed', metadata: { executed: false } }, "resting Didn't run"],
  [{ status: 'failed', metadata: { exit_code: 0 } }, 'blocked Error'],
  [{ status: 'interrupted' }, 'resting Stopped'],
  [{ status: 'queued' }, 'resting Waiting to start'],
  [{ status: 'in_progress' }, null],
])('the word for %j', (more, expected) => {
  const said = toolStateWord(call('exec_shell', {}, more))
  expect(said && `${said.state} ${said.word}`).toBe(expected)
})

test.each([
  ['fetch_url', ' HTTPS://WWW.Example.org/a ', 'example.org'],
  ['mcp_ridavuz-browser_browser_open', 'http://localhost:4310', 'localhost:4310'],
  ['browser_open', 'javascript:alert(1)', undefined],
  ['browser_open', 'not an address', undefined],
  ['mcp_other_browser_open', 'https://example.org', undefined],
])('%s at %s leads to %s', (name, url, host) => {
  expect(browseTarget(call(name, { url }))?.host).toBe(host)
})

test('parameters lose their secrets at any depth, whatever kind of value they are', () => {
  // The key's name is enough to hide a number or a whole object; the token in args stands under a
  // harmless key and is known by its form.
  const input = { api_key: 12345, auth: { password: { old: 'x' } }, args: ['-H', token], n: 3 }
  expect(JSON.parse(toolParametersText(call('any', input))!)).toEqual({
    ...{ api_key: '[redacted]', auth: { password: '[redacted]' } },
    ...{ args: ['-H', '[redacted]'], n: 3 },
  })
  expect(toolParametersText(call('any', {}, { metadata: { tool_input: '{broken' } }))).toBeNull()
})

test('the line under a folded group says what its header doesn’t, and cuts no secret in two', () => {
  const under = (command: string, header: string, open = false) => {
    const rows = [call('read_file', { path: 'a' }), call('exec_shell', { command }, { status: 'in_progress' })]
    return liveSubcall(rows.map(rowOf), header, open)?.text
  }
  expect(under('npm test\n--watch', 'Running')).toBe('npm test')
  expect(under('x'.repeat(111), 'Running')).toBe(`${'x'.repeat(109)}…`)
  // The token begins at character 97 and would run past the limit of 110, so a cut made before the
  // redaction could leave its first part in view.
  expect(under(`${'x'.repeat(95)} ${token}`, 'Running')).not.toContain('ghp_')
  expect([under('npm test', 'npm test'), under('npm test', 'Running', true)]).toEqual([undefined, undefined])
  expect(firstOutputLine(`\n  \n ${'y'.repeat(181)}\nmore`)).toBe(`${'y'.repeat(179)}…`)
  // Lines that begin with > are passed over, but the next case shows that one stands when there is
  // nothing else.
  expect(firstOutputLine('\n> shop@1.0.0 test\n> node --test\n\n✖ adds up\n')).toBe('✖ adds up')
  expect(firstOutputLine('> shop@1.0.0 test\n')).toBe('> shop@1.0.0 test')
})
