/*
 * Runs the shell's stores and the plain functions beside them against real modules and a real
 * document, mostly by calling an action and reading the state it leaves. The stores live as long
 * as the module, so cases share them and the cleanup after each one puts overlays, pane, document
 * and clock back. It doesn't empty the slots, so the case that expects nothing to open stands
 * before those that fill them.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { folderBaseName, pathKey, pathWithin } from '#renderer/foundation/page/paths.ts'
import { fill } from '#renderer/foundation/slots.ts'
import type { EngineJob } from '#renderer/foundation/state/polled/resources.ts'
import { CustomizeSlot, FullViewSlot, PlacesSlot, RoutinesSlot } from '#renderer/shell/slots.ts'
import { createAwayTimes } from './away.ts'
import { closeOverlays } from './center.ts'
import { CustomizeOverlayStore, closeCustomize, openCustomize, setCustomizeScopeAccount } from './customize.ts'
import { isOverlayOpen } from './focus.ts'
import { openPlace, PlaceOverlayStore } from './place.ts'
import { pendingReveal, revealNeed } from './reveal.ts'
import { openRoutineHistory, RoutineHistoryStore } from './routineHistory.ts'
import { getRoutinesOverlay, openRoutines } from './routines.ts'
import { handToTerminal, shellCommandFromFence, takePendingShellCommand } from './shellCommand.ts'
import { jobsUnderFolder, parseThreadTodo } from './threadResources.ts'
import { registerVuzezFullView, toggleVuzezFullView, vuzezViewState } from './vuzezView.ts'
import * as pane from './workPane.ts'

afterEach(async () => {
  closeOverlays()
  // The address follows an overlay in a microtask; without this wait it could still change during
  // the next case.
  await Promise.resolve()
  pane.WorkPaneStore.setState(pane.WorkPaneStore.getInitialState())
  document.body.replaceChildren()
  vi.useRealTimers()
})

describe('the work pane', () => {
  const switcher = () => {}
  const now = pane.WorkPaneStore.getState

  test('keeps the tabs of one owner, and shows the neighbour of one that closes', () => {
    // The second `b` goes to its old tab, yet counts as a fourth jump. 1.5 is no whole line, so no
    // line is kept.
    for (const path of ['a', 'b', 'c', 'b']) pane.openFileInEditor(switcher, path, 'mine', 1.5)
    expect(now()).toMatchObject({ editorTabs: ['a', 'b', 'c'], editorLine: null, editorJumpSeq: 4 })
    // The tab on the right takes over, here `c`; when `c` closes as the last in the row, `a` on
    // its left does.
    pane.closeEditorTab('b')
    expect(now().editorPath).toBe('c')
    pane.closeEditorTab('c')
    expect(now().editorPath).toBe('a')
    pane.openFileInEditor(switcher, 'z', 'another', 7)
    expect(now()).toMatchObject({ editorTabs: ['z'], editorLine: 7 })
    pane.openFileInEditor(switcher, 'y', 'another', 3)
    pane.closeEditorTab('z')
    expect(now()).toMatchObject({ editorPath: 'y', editorLine: 3 })
  })

  test('lets a detail survive the change of pane that it came with, and no other', () => {
    // The dismissal itself plays the change of pane: it runs as part of opening, and the detail
    // must still be there afterwards. Called alone, it clears the detail.
    pane.openWorkPane(pane.dismissWorkPaneDetail, 'agents')
    expect(now().detail).toBe('agents')
    pane.dismissWorkPaneDetail()
    expect(now().detail).toBe(null)
  })

  test('starts an app anew only for something new of its own call', () => {
    const frame = {
      binding: { server: 's', resourceUri: 'ui://a', title: 'App' },
      scopeKey: 'k',
      sessionKey: 'a',
      sourceRowId: '1',
    }
    pane.openAppFrame(switcher, frame)
    // Neither call brings anything: the first repeats what is known, the second comes from row 2
    // while the frame belongs to row 1. `toBe` asks for the very same object, since a new one
    // would count as a change.
    pane.refreshMcpApp({ ...frame, toolResult: null, cancelled: false })
    pane.refreshMcpApp({ ...frame, sourceRowId: '2', cancelled: true })
    expect(now().mcpApp).toBe(frame)
    pane.refreshMcpApp({ ...frame, cancelled: true })
    expect(now().mcpApp?.cancelled).toBe(true)
    // Same scope `k`, but the frame was opened for session `a`, so moving to `b` closes it.
    pane.closeStaleAppFrame('k', 'b')
    expect(now()).toMatchObject({ mcpApp: null, detail: null })
  })
})

describe('the centre', () => {
  const open = () => [
    CustomizeOverlayStore.getState().open,
    getRoutinesOverlay().open,
    !!PlaceOverlayStore.getState().place,
  ]

  test('is covered only by what there is, by one thing at a time, and the address follows', async () => {
    // No slot is filled yet, so each of these calls returns without opening anything.
    openCustomize('skills')
    openRoutines()
    openPlace({ kind: 'work' })
    expect(open()).toEqual([false, false, false])

    for (const slot of [CustomizeSlot, RoutinesSlot, PlacesSlot]) fill(slot, () => null)
    openPlace({ kind: 'work' })
    openRoutines()
    openRoutineHistory('r', 'Nightly')
    expect(open()).toEqual([false, true, false])
    // Covering the centre with this closes the routines, and closing them also clears the history
    // opened above.
    openCustomize('skills')
    await Promise.resolve()
    expect([open(), location.hash, RoutineHistoryStore.getState()]).toEqual([
      [true, false, false],
      '#/customize/skills',
      null,
    ])

    closeCustomize()
    // Without a page it comes back to the last one, which the address below shows.
    openCustomize()
    await Promise.resolve()
    expect(location.hash).toBe('#/customize/skills')
    closeCustomize()
    await Promise.resolve()
    expect(location.hash).toBe('#/')
  })

  test('shows another account only while one stays on its page', () => {
    fill(CustomizeSlot, () => null)
    openCustomize('skills')
    setCustomizeScopeAccount('team')
    // Asking again for the page that is open keeps the account; only the move to `hooks` drops it.
    openCustomize('skills')
    expect(CustomizeOverlayStore.getState().scopeAccountId).toBe('team')
    openCustomize('hooks')
    expect(CustomizeOverlayStore.getState().scopeAccountId).toBe(null)
  })

  test('gives way to a page that has something to say first', () => {
    fill(FullViewSlot, () => null)
    const said: string[] = []
    const off = registerVuzezFullView({ focus: () => said.push('focus'), explain: () => said.push('explain') })
    // While a view is registered the toggle doesn't open over it, but focuses it and lets it
    // explain. Once `off` has run, the same call opens.
    toggleVuzezFullView()
    expect([said, vuzezViewState().full]).toEqual([['focus', 'explain'], false])
    off()
    toggleVuzezFullView()
    expect(vuzezViewState().full).toBe(true)
  })
})

// A toast, something fading out, something not displayed and whatever lies within the excepted
// selector don't count as open.
test.each([
  ['<div role="menu">x</div>', true],
  ['<div role="dialog" data-toast>x</div>', false],
  ['<div data-ending-style><div role="dialog">x</div></div>', false],
  ['<div role="listbox" style="display: none">x</div>', false],
  ['<div role="dialog" data-drawer><div role="listbox">x</div></div>', false],
])('%s keeps the keys for itself: %s', (html, isOpen) => {
  document.body.innerHTML = html
  expect(isOverlayOpen('[data-drawer]')).toBe(isOpen)
})

test('a wish to see what a conversation waits for is forgotten after ten seconds', () => {
  vi.useFakeTimers()
  revealNeed({ id: 'a', approvalId: 'x' })
  vi.advanceTimersByTime(9_999)
  // Asking for `b` answers null without discarding the request for `a`. At 9,999 ms it still
  // holds; at 10,000 the strict comparison ends it.
  expect([pendingReveal('b'), pendingReveal('a')?.approvalId]).toEqual([null, 'x'])
  vi.advanceTimersByTime(1)
  expect(pendingReveal('a')).toBe(null)
})

test('a glance elsewhere is no absence, and only the last absences are remembered', () => {
  const times = createAwayTimes()
  const wasAway = (second: number) => times.wasAwayAt(new Date(second * 1000).toISOString())
  const leave = (from: number, to: number) => [times.note(false, from * 1000), times.note(true, to * 1000)]
  // Two seconds away are too short to count, three are enough: second 11 lies in an absence,
  // second 1 doesn't.
  leave(0, 2)
  leave(10, 13)
  expect([1, 5, 11].map(wasAway)).toEqual([false, false, true])
  // With these 64 the absence from 10 to 13 is the 65th back and drops out, while the one from 100
  // to 105 is still known.
  for (let at = 1; at <= 64; at++) leave(at * 100, at * 100 + 5)
  expect([11, 101].map(wasAway)).toEqual([false, true])
})

// A dollar sign is a prompt only with a blank after it, so `$HOME` stays. Line ends are cut at the
// end but refused inside, as are other control characters.
test.each([
  ['$ make test\n\n', 'BASH', 'make test'],
  ['$HOME/bin/x', 'sh', '$HOME/bin/x'],
  ['make\ntest', 'sh', null],
  ['make\rtest', 'sh', null],
  ['make \u001b[2J', 'sh', null],
  ['$ ', 'console', null],
  ['make', 'python', null],
])('the block %j in %s offers %j', (code, language, command) =>
  expect(shellCommandFromFence(code, language)).toBe(command),
)

test('the terminal gets the last command, once, and no tab that would complete a name', () => {
  handToTerminal('first')
  handToTerminal('rm b\t&& echo done')
  expect([takePendingShellCommand(), takePendingShellCommand()]).toEqual(['rm b && echo done', null])
})

// The third column also accepts a path above the folder. Names match whole, so `/a/b` doesn't hold
// `/a/bc`, and the Windows row differs in case and prefix only.
test.each([
  ['/a/b', '/a/bc', false, false],
  ['/a/b/', '/a/b/c', false, true],
  ['/a/b/c', '/a/b', false, false],
  ['/a/b/c', '/a/b', true, true],
  ['/', '/a', false, true],
  ['C:\\Work', '\\\\?\\c:\\work\\x', false, true],
])('%s holds %s (either way: %s): %s', (folder, path, either, holds) =>
  expect(pathWithin(folder, path, either)).toBe(holds),
)

test('paths keep their case only where the system does', () => {
  // The flag folds case, but a drive path is folded even without it.
  expect([pathKey('/Work/', false), pathKey('/Work/', true), pathKey('C:\\', false)]).toEqual(['/Work', '/work', 'c:'])
  expect([folderBaseName('C:\\a\\b\\'), folderBaseName('/')]).toEqual(['b', '/'])
})

test('what the Engine says of tasks and jobs is shown only as far as it can be understood', () => {
  expect(parseThreadTodo({})).toBe(null)
  // The text is trimmed and an unknown status becomes `pending`; the blank entry and the 7 are
  // dropped.
  expect(parseThreadTodo({ items: [{ content: ' a ', status: 'odd' }, { content: ' ' }, 7] })).toEqual({
    items: [{ content: 'a', status: 'pending' }],
  })
  const jobs = [
    { cwd: '/a/b', threadId: 't' },
    { cwd: '/c', threadId: 't' },
  ] as EngineJob[]
  expect(jobsUnderFolder(jobs, '/a')).toEqual([jobs[0]])
  // One job without a folder makes the whole answer null, because it might be working in `/a`.
  expect(jobsUnderFolder([...jobs, { cwd: null } as EngineJob], '/a')).toBe(null)
})
