/*
 * Runs tool calls through an engine and checks the events they leave: the successive states of one
 * item, the refusals, and the activities told around them. The table at the end needs no engine
 * and asks activityOf directly.
 */
import { expect, it } from 'vitest'
import type { ItemRecord } from '#engine/records.ts'
import { engineForFile } from '#engine/testing/engineForFile.ts'
import { activityOf } from './activity.ts'

const engine = await engineForFile()

it('shows what a command writes while it runs, in the row that it began with', async () => {
  const thread = await engine.createThread()
  const events = await engine.run(thread, 'show one two')
  // Each such event carries the whole item as it stood then, so these are states of items and not
  // separate ones.
  const items = events.flatMap(({ payload }) => (payload.item ? [payload.item as ItemRecord] : []))
  const rows = items.filter(({ kind }) => kind === 'command_execution')
  expect(rows.map(({ status, detail }) => [status, detail])).toEqual([
    ['in_progress', undefined],
    ['in_progress', 'one'],
    ['in_progress', 'two'],
    ['completed', 'one two'],
  ])
  expect(new Set(rows.map(({ id, started_at }) => `${id} ${started_at}`)).size).toBe(1)
})

it('does unasked what the person always allows, but changes nothing while it makes a plan', async () => {
  const use = async (mode: string) => {
    const events = await engine.run(await engine.createThread({ mode }), 'use pay')
    // An empty list therefore means that the call was neither asked about nor refused.
    return events.flatMap(({ event }) => (/^(approval|item\.failed)/.test(event) ? [event] : []))
  }
  expect([await use('agent'), await use('plan')]).toEqual([[], ['item.failed']])
})

it('tells what kind of work each call is until something else begins, and at once when it may not be done', async () => {
  const words = 'read notes.txt\nread more.txt\nsay So.\napprove npm test\nsay Well.'
  const events = await engine.run(await engine.createThread({ mode: 'plan' }), words)
  const told = events.flatMap(({ event, payload }) => {
    // Pieces of text go into the same list as the activities, so that their order among each other
    // is checked too.
    if (event === 'item.delta') return [payload.delta]
    return event.startsWith('operation.') ? [`${payload.activity_kind} ${payload.outcome ?? 'begins'}`] : []
  })
  // The end of a call that ran is held back until something else begins: the second 'reading
  // completed' comes just before 'So.'. A refused call is told as canceled together with its
  // refusal.
  expect(told).toEqual([
    ...['reading begins', 'reading completed', 'reading begins', 'reading completed', 'So.'],
    ...['testing begins', 'testing canceled', 'Not ', 'allowed.', 'Well.'],
  ])
})

// Near misses stand among these: 'latest' holds 'test', 'create_thread' holds 'read' and
// 'create_list' holds 'list', yet all three count as executing.
it.each([
  ['exec_shell', 'npm run test:unit -- a.ts', 'testing'],
  ['exec_shell', 'cd app && node --test src/a.js', 'testing'],
  ['exec_shell', './gradlew test', 'testing'],
  ['exec_shell', 'python3 -m pytest tests', 'testing'],
  ['exec_shell', 'cat tests/latest.js', 'executing'],
  ['exec_shell', 'npm run latest; ls test', 'executing'],
  ['edit_file', '', 'editing'],
  ['grep_files', '', 'searching'],
  ['list_dir', '', 'reading'],
  ['mcp_browser_browser_read', '', 'browsing'],
  ['remember', '', 'memory'],
  ['mcp_tracker_close_issue', '', 'executing'],
  ['mcp_tracker_create_thread', '', 'executing'],
  ['mcp_files_readFile', '', 'reading'],
  ['mcp_trello_create_list', '', 'executing'],
  ['mcp_mail_mark_as_read', '', 'executing'],
])('takes %s %s for %s', (name, command, activity) => {
  const kind = command ? 'command_execution' : name === 'edit_file' ? 'file_change' : 'tool_call'
  expect(activityOf({ kind, name, input: { command } })).toBe(activity)
})
