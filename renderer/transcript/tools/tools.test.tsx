/*
 * Checks the cards, the work line and the reviewer's block by what a browser page then holds:
 * text, accessible names, attributes and real widths. Most tests draw once with `showInWindow` and
 * then use the returned `show` to lead the same component through its next states. Some of what
 * they look at lives in module-wide state, such as the entrance keys and the pane store, so tests
 * that need a fresh start clear it by hand.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { hasWorkPane } from '#renderer/content/slots.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AutoReviewBlockView as Block, CommandOutcome } from '#renderer/foundation/thread/types.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { RightPanelSlot } from '#renderer/shell/slots.ts'
import { closeAppFrame, WorkPaneStore } from '#renderer/shell/stores/workPane.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { AutoReviewBlockView } from './AutoReviewBlockView.tsx'
import { forgetExpandedWork } from './expandedWork.ts'
import { useMcpAppBinding } from './slots.ts'
import { ToolsCard, type ToolsCardProps } from './ToolsCard.tsx'
import { call, one, rowOf, textsOf } from './testing/cards.tsx'
import { WorkLine } from './WorkLine.tsx'

/**
 * The prefix and 30 letters. Tests search the page for the prefix alone, so a shortened piece of
 * it would be found too.
 */
const token = `ghp_${'a'.repeat(30)}`
/**
 * Fixed times, so the duration is "2 s" whatever the clock says.
 */
const twoSeconds = { started_at: '2026-01-01T10:00:00Z', ended_at: '2026-01-01T10:00:02Z' }
const head = () => one('[data-tool-row] button')!

/**
 * `props` come after `routine`, so a test can switch grouping off. Each call makes new rows, which
 * gets past the card's `memo`.
 */
const cardOf = (items: EngineItem[], props: Partial<ToolsCardProps> = {}) => (
  <ToolsCard rows={items.map(rowOf)} routine {...props} />
)

test('a group names what runs, and sums up when all is done', async () => {
  const read = call('read_file', { path: 'src/a.ts' })
  const run = call('exec_shell', { command: 'npm test\n--watch' }, { status: 'in_progress' })
  const { show } = showInWindow(cardOf([read, run, call('list_dir', {}, { status: 'queued' })]))
  // The running call leads, not the queued one after it. While the group is folded its rows aren't
  // drawn, so only the header matches `aria-expanded`, and of the two-line command just the first
  // line is shown.
  expect(textsOf('[aria-expanded], [data-tool-live-subcall]')).toEqual(['Running a command…3 steps', 'npm test'])
  // Opening the group brings its three rows, and the line with the running command goes, as the
  // row now says it.
  await page.getByRole('button', { name: /3 steps/ }).click()
  expect([textsOf('[data-tool-row]').length, one('[data-tool-live-subcall]')]).toEqual([3, null])
  // Nothing is running or waiting any more, so there is no current row: the header sums up and the
  // active mark is gone.
  show(cardOf([read, { ...run, status: 'completed' }]))
  expect([one('[data-tools-card]')?.ariaLabel, one('[data-active]')]).toEqual([
    expect.stringContaining('Read a.ts'),
    null,
  ])
})

test('a running call shows its output and its time, until it waits for an approval', () => {
  // 125 seconds ago reads as 2 min and some seconds; the pattern leaves the seconds open because
  // the clock runs on.
  const started_at = new Date(Date.now() - 125_000).toISOString()
  const run = call('exec_shell', { command: 'make' }, { status: 'in_progress', detail: 'building', started_at })
  const { show } = showInWindow(cardOf([run]))
  expect(one('[aria-busy]')?.textContent).toMatch(/^make2 min \d+ smakebuilding$/)
  // Waiting for an approval takes away the busy mark, the time and the output, though the status
  // is still "in_progress".
  show(cardOf([run], { asking: { state: 'needs-you', word: 'Needs you' } }))
  expect([one('[aria-busy]'), one('[data-tool-row]')?.textContent]).toEqual([null, 'makeNeeds you'])
})

test('a command reads as it runs, also in a folded line', () => {
  // U+202E turns the direction of the text after it, so the raw name would appear as "sh hs.jpg".
  // The expected text spells the character out instead.
  const run = call('exec_shell', { command: 'sh \u202egpj.sh' }, { status: 'in_progress' })
  const { show } = showInWindow(cardOf([call('list_dir'), run]))
  expect(textsOf('[data-tool-live-subcall]')).toEqual(['sh <U+202E>gpj.sh'])
  // A single row makes no group, so this checks the row's own line after the folded one.
  show(cardOf([{ ...run, status: 'completed' }]))
  expect(head().textContent).toBe('sh <U+202E>gpj.sh')
})

test('a failure is open during its turn and one line afterwards; nothing of it shows a secret', async () => {
  const more = { status: 'failed', detail: `denied: ${token}\nsecond`, metadata: { exit_code: 2 }, ...twoSeconds }
  const run = call('exec_shell', { command: `push ${token}` }, more)
  const { show } = showInWindow(cardOf([run]))
  // The failed row is open without a click as long as its turn isn't settled.
  expect([head().ariaExpanded, one('[data-tool-exit-capsule="2"]')?.textContent]).toEqual(['true', 'Exit code 2 · 2 s'])
  show(cardOf([run], { settled: true }))
  // Once settled, only the first line of the detail remains: "second" is gone and the token is
  // redacted.
  expect(textsOf('[data-tool-output], [data-tool-error-inline]')).toEqual(['denied: [redacted]'])

  head().click()
  await page.getByRole('button', { name: 'Show details' }).click()
  holdTimers()
  await page.getByRole('button', { name: 'Copy' }).last().click()
  await expect.element(page.getByRole('button', { name: 'Copied' })).toHaveAttribute('data-tool-copy-output')
  expect(one('[data-tool-parameters]')?.textContent).toContain('"command": "push [redacted]"')
  // Looks through the whole markup, so a secret in a title or another attribute would fail the
  // test as well.
  expect(document.body.innerHTML).not.toContain('ghp_')
})

test('what a turn failed of is said once, unless its line may have cut it', () => {
  // The text is also the call's name and thereby its id, which keeps the two rows apart.
  const failure = (text: string) => call(text, {}, { kind: 'error', status: 'failed', summary: text, detail: text })
  // 34 characters against 105: the first fits its line, the second may be cut there and is
  // therefore repeated in full below.
  const texts = ['There is no room left on the disk.', `It broke ${'again and '.repeat(9)}again.`]
  showInWindow(cardOf(texts.map(failure), { settled: true, routine: false }))
  expect(textsOf('[data-tool-error-inline]')).toEqual([texts[1]])
})

test('a call that the person denied, long ago, took no time and is no error', () => {
  // The status is "failed" and there are two seconds between the times; only the wording of the
  // summary tells that the person said no. The row must then show neither an error nor a duration.
  const summary = "Tool 'exec_shell' denied by user — Run make"
  const run = call('exec_shell', { command: 'make' }, { status: 'failed', summary, detail: summary, ...twoSeconds })
  showInWindow(cardOf([run], { settled: true }))
  expect(one('[data-tool-row]')?.textContent).toBe("make · Not approvedDidn't run")
})

test('a failed command keeps half of its line in a narrow window', () => {
  const metadata = { exit_code: 2, approval: { decision: 'approved_by_user' } }
  const run = call('exec_shell', { command: 'x'.repeat(90) }, { status: 'failed', metadata })
  // Sets up a container of 300 px under the name that the styles can ask for, so the narrow layout
  // applies without resizing the window.
  const conversation = { width: 300, container: 'conversation / inline-size' }
  showInWindow(<div style={conversation}>{cardOf([run], { settled: true })}</div>)
  // A measured width: the long command must keep more than 120 of the 300 px beside its failure
  // marks.
  expect(one('[data-mono]')?.offsetWidth).toBeGreaterThan(120)
})

test('a call leads only to panes that the window has', async () => {
  const items = [
    call('read_file', { path: '/work/src/upload/a.ts' }),
    call('write_file', { path: '/etc/hosts' }),
    call('browser_open', { url: `https://ann:pw@www.example.org/a?${token}` }),
    call('exec_shell', { command: 'ls' }),
  ]
  const ways = () => textsOf('[data-tool-target], [data-tool-jump]')
  const { show } = showInWindow(cardOf(items, { routine: false }))
  // With no work pane only the site's name is left of all the targets and jumps.
  expect(ways()).toEqual(['example.org'])
  fill(hasWorkPane, () => true)
  show(cardOf(items, { routine: false }))
  // The pane adds ways for the file under "/work", the browser and the terminal, but none for
  // "/etc/hosts".
  expect(ways()).toEqual(['upload/a.ts', 'example.org', 'Browser', 'Terminal'])
  expect(document.body.innerHTML).not.toMatch(/ghp_|:pw/)
  await page.getByRole('button', { name: 'Open in editor: src/upload/a.ts' }).click()
  // The editor gets the path without the leading "/work/", while the row shows only the last
  // folder and the name.
  expect(WorkPaneStore.getState().editorPath).toBe('src/upload/a.ts')
})

test('a tool’s app opens beside the conversation once, and only while its call is at work', () => {
  // Names the side pane as its only place, which is what lets the app open there by itself.
  const binding = { server: 'maps', resourceUri: 'ui://map', title: 'Map', entrypoints: [{ type: 'aux_pane' }] }
  fill(useMcpAppBinding, (name) => (name === 'mcp_maps_show' ? binding : null))
  // `useToolApp` finds a place beside the conversation only when this slot is filled, even by
  // something that draws nothing.
  fill(RightPanelSlot, () => null)
  const { show } = showInWindow(null)
  const opens = (status: string) => {
    // Closes the frame of the round before, so that a frame found afterwards was opened by this
    // one. Drawing null then makes the row mount anew, as after scrolling.
    closeAppFrame()
    show(null)
    show(cardOf([call('mcp_maps_show', {}, { status })]))
    return WorkPaneStore.getState().mcpApp !== null
  }
  // The order matters: the completed call must not use up the one opening, so the first running
  // one still gets it, and the second finds it spent.
  expect(['completed', 'in_progress', 'in_progress'].map(opens)).toEqual([false, true, false])
})

test('the cards of an opened turn come in once, and again after it was folded', () => {
  const { show } = showInWindow(null)
  const enters = () => {
    show(null)
    show(cardOf([call('list_dir')], { workExpanded: true }))
    return one('[data-work-expanded]') !== null
  }
  // The second round is a new mount with the same key, "t1:list_dir", which the first has left in
  // the set.
  expect([enters(), enters()]).toEqual([true, false])
  forgetExpandedWork('t1')
  expect(enters()).toBe(true)
})

test('the work line says in its name all that it shows', async () => {
  const onToggle = vi.fn()
  const line = { turnId: 't1', open: false, steps: 3, blocked: 2, failed: 1, labels: '', onToggle }
  const { show } = showInWindow(<WorkLine {...line} took="5 s" />)
  // The button is found by its full name, so this line checks the wording before it clicks.
  await page.getByRole('button', { name: 'Worked for 5 s, 3 steps, 1 failed, 2 blocked' }).click()
  expect(onToggle).toHaveBeenCalledWith('t1', true)
  show(<WorkLine {...line} took={null} failed={0} blocked={0} />)
  expect(one('[data-work-line]')?.ariaLabel).toBe('3 steps')
})

test('a call that the reviewer stopped says why letting it through failed, until it is through', async () => {
  const block = {
    toolName: 'exec_shell',
    actionSummary: 'push',
    rule: 'no-push',
    reason: '',
    target: 'r1',
    canApprove: true,
  } as Block
  // The failure comes as an outcome with a message, not as a thrown error.
  const onApprove = vi.fn(async (): Promise<CommandOutcome> => ({ kind: 'gone', message: 'Nothing left.' }))
  const { show, element } = showInWindow(
    <AutoReviewBlockView block={block} risk=" high " reviewerModel="m" onApprove={onApprove} />,
  )
  await page.getByRole('button', { name: 'Approve exec_shell and try again: push' }).click()
  await expect
    .poll(() => textsOf('#root [data-vive-dizevi-block] p'))
    .toEqual(['Vive-Dizevi stopped this: no-push', 'high · m', 'Nothing left.'])
  // Compares the whole list of calls: exactly one, with the block's target as its only argument.
  expect(onApprove.mock.calls).toEqual([['r1']])
  // Once approved, the earlier message must be gone; the pattern is tied to the end of the text,
  // so nothing may follow the approval.
  show(<AutoReviewBlockView block={{ ...block, approved: true }} onApprove={onApprove} />)
  expect(element.querySelector('[data-vive-dizevi-block]')?.textContent).toMatch(/no-pushApproved for the next try$/)
})

test.each<[string, object | null, () => unknown]>([
  ['it is ready', { enabled: true, platform: 'linux' }, () => one('[data-computer-use-enabled]')],
  [
    'a Mac lacks a permission',
    { enabled: true, platform: 'darwin', permissions: {} },
    () => location.hash.includes('computer'),
  ],
  ['the host says why not', { error: 'No screen' }, () => document.body.textContent.includes('No screen')],
  ['the host refuses', null, () => document.body.textContent.includes(translate('actions.not_done'))],
])('turning on Computer Use: %s', async (_, answer, shows) => {
  // A null answer stands for a host that rejects; an object is what it resolves with, including
  // one that only carries an error.
  const setEnabled = async () => answer ?? Promise.reject(new Error('Refused'))
  // The setup code inside the failed call's detail is what makes the row offer the button.
  const detail = JSON.stringify({ ok: false, error: { code: 'app_setup_required' } })
  showInWindow(cardOf([call('computer', {}, { status: 'failed', detail })]), {
    host: { computerUse: { setEnabled } as unknown as HostApi['computerUse'] },
  })
  await page.getByRole('button', { name: 'Enable Computer Use' }).click()
  // Polls, since the answer arrives after the click; each case looks in its own place: an
  // attribute, the address's hash or the page's text.
  await expect.poll(shows).toBeTruthy()
})
