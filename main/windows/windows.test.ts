/*
 * Runs the window management against a test shell with its own clock, person, pages and Engines.
 * Most tests open windows, let the person or the computer act, advance the clock, and then compare
 * the windows with what window.json holds. A second createTestWindows on the same root plays the
 * next start of the application: it shares the files of the first, but none of its windows. Work
 * that waits for time is started first and awaited after the clock has moved.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { createTestWindows } from './testing/windows.ts'
import { readWindowState } from './windowFile.ts'

/**
 * Read from the file and not from memory, so it shows what the next start would find.
 */
const kept = ({ userData }: ReturnType<typeof createTestWindows>) =>
  readWindowState(userData).openWindows.map(({ slot, workspace }) => [slot, workspace])

describe('places', () => {
  test('each window of a folder has its own, and the next one takes the place that became free', async () => {
    const all = createTestWindows()
    const folder = all.folder('project')
    const first = await all.open(folder)
    const second = await all.open(folder)
    // The first window of a folder takes the plain name, and further ones add a number. Closing
    // the first frees its name together with the bounds saved under it, which the third window
    // then gets.
    expect([first.slot, second.slot]).toEqual([`workspace:${folder}`, `workspace:${folder}#1`])
    await all.shell.person.moves(first.window, { x: 5, y: 6, width: 801, height: 601 })
    await all.shell.person.closes(first.window)
    const third = await all.open(folder)
    expect(third.slot).toBe(`workspace:${folder}`)
    expect(third.window.normalBounds).toEqual({ x: 5, y: 6, width: 801, height: 601 })
  })

  test('windows that open at the same moment share none and cover nothing', async () => {
    const all = createTestWindows()
    // All three are started before any has finished, so a slot must count as taken from the moment
    // it is chosen. Otherwise all three could get slot:0.
    const windows = await Promise.all([1, 2, 3].map(() => all.open(null)))
    expect(windows.map(({ slot }) => slot)).toEqual(['slot:0', 'slot:1', 'slot:2'])
    expect(new Set(windows.map(({ window }) => window.normalBounds.x)).size).toBe(3)
  })

  test('a window keeps its own when it gets its first folder, and size and zoom are saved soon after a change', async () => {
    const all = createTestWindows()
    const folder = all.folder('project')
    const { window } = await all.open(null)
    // The slot stays slot:0 although the window now has a folder, and the list of open windows is
    // already on disk when the call returns. Bounds and zoom take longer: nothing is there after
    // 399 ms, and both are after 400.
    all.windows.switchWindowFolder(all.contextOf(window), folder)
    expect(kept(all)).toEqual([['slot:0', folder]])
    await all.shell.person.moves(window, { width: 900 })
    await window.page.setZoom(7)
    await all.clock.advance(399)
    expect(readWindowState(all.userData).slots).toEqual({})
    await all.clock.advance(1)
    expect(readWindowState(all.userData)).toMatchObject({
      primary: { width: 900 },
      slots: { 'slot:0': { width: 900, zoomFactor: 4 } },
    })
  })
})

describe('the next start', () => {
  test('brings back what was open when the application ended, each where it was', async () => {
    const all = createTestWindows()
    const [one, two] = [all.folder('one'), all.folder('two')]
    const windows = []
    for (const folder of [one, two, null, one]) windows.push(await all.open(folder))
    // A second window of this folder that the person closes before the end. It must not come back,
    // while the four still open must.
    const gone = await all.open(two)
    await all.shell.person.closes(gone.window)
    await all.shell.person.moves(windows[1]!.window, { x: 40, y: 50, width: 820, height: 620 })
    await all.shell.person.maximizes(windows[3]!.window)
    // From here on, windows that close are no longer taken off the list, so the exit leaves all
    // four in the file.
    all.beginsQuitting()
    await all.shell.app.exit(0)

    const next = createTestWindows({ root: all.root })
    // startFirstEngine gives the list that restoreWindows opens. The clock has to move before the
    // result is awaited.
    const opened = next.windows.restoreWindows(next.windows.startFirstEngine())
    await next.clock.advance(5_000)
    const back = (await opened).map(next.contextOf)
    expect(back.map(({ slot, folder }) => [slot, folder])).toEqual([
      [`workspace:${one}`, one],
      [`workspace:${two}`, two],
      ['slot:0', null],
      [`workspace:${one}#1`, one],
    ])
    expect(back[1]!.window.normalBounds).toEqual({ x: 40, y: 50, width: 820, height: 620 })
    expect(back.map(({ window }) => window.maximized)).toEqual([false, false, false, true])
    // Focus goes to the first window alone, whichever came up last.
    expect(back.map(({ window }) => window.focused)).toEqual([true, false, false, false])
  })

  test('brings them back too when the browser died with them', async () => {
    const all = createTestWindows()
    await all.open(all.folder('one'))
    await all.open(null)
    const before = kept(all)
    // The windows vanish here without the person closing them, so their entries have to stay. In
    // the next test the person closes a crashed window, and its entry goes.
    await all.shell.computer.losesBrowser()
    await all.clock.advance(10_000)
    expect(kept(all)).toEqual(before)
  })

  test('forgets a window whose crashed page the person has closed', async () => {
    const all = createTestWindows()
    await all.open(null)
    const { window } = await all.open(all.folder('one'))
    await all.shell.pageOf(window).crashes()
    await all.shell.person.closes(window)
    await all.clock.advance(1_000)
    expect(kept(all)).toEqual([['slot:0', null]])
  })

  test('leaves out folders that are gone, and opens the usual one when none is left', async () => {
    const all = createTestWindows()
    const folder = all.folder('one')
    await all.open(folder)
    await all.open(null)
    rmSync(folder, { recursive: true })
    // The entry of the lost folder is left out, and the one without a folder stays with its slot.
    // When no entry remains, a single one for the scratch folder takes their place, without a
    // slot.
    expect(all.windows.restorableWindows()).toEqual([{ slot: 'slot:0', workspace: null }])
    const fresh = createTestWindows()
    expect(fresh.windows.restorableWindows()).toEqual([{ workspace: fresh.folders.scratchFolder() }])
  })

  test('finds a window again whose folder was away for one run, and forgets it once it was back and closed', async () => {
    const all = createTestWindows()
    const [one, two] = [all.folder('one'), all.folder('two')]
    await all.open(one)
    const { window } = await all.open(null)
    all.windows.switchWindowFolder(all.contextOf(window), two)
    const before = kept(all)
    // The window of this folder holds slot:0, which it got before it had a folder. While the
    // folder is away the entry can't be opened, but it must survive each save of this run.
    renameSync(two, `${two} away`)

    const next = createTestWindows({ root: all.root })
    const opened = next.windows.restoreWindows(next.windows.startFirstEngine())
    await next.clock.advance(1_000)
    expect(await opened).toHaveLength(1)
    const other = await next.open(null)
    // The entry that is away still occupies slot:0, so the new window gets slot:1. In the file the
    // open windows come first and the entries that are away follow.
    expect([other.slot, kept(next)]).toEqual(['slot:1', [before[0], ['slot:1', null], before[1]]])
    await next.shell.person.closes(other.window)
    expect(kept(next)).toEqual(before)

    renameSync(`${two} away`, two)
    // Once the folder is back and its window has been opened, closing it counts like any other
    // closing, and the entry is dropped.
    await next.shell.person.closes((await next.open(two)).window)
    expect(kept(next)).toEqual([before[0]])
  })

  test('takes a window whose worktree was put away to the repository', async () => {
    const all = createTestWindows()
    const repository = all.folder('one')
    const worktree = all.folder('one/.ridavuz/worktrees/feature')
    const { slot } = await all.open(worktree)
    rmSync(worktree, { recursive: true })
    // A worktree lies inside its repository, under .ridavuz/worktrees. When just the worktree is
    // gone, the window keeps its slot and moves to the repository. When the repository is gone as
    // well, nothing is left to fall back on but the scratch folder.
    expect(all.windows.restorableWindows()).toEqual([{ slot, workspace: repository }])
    rmSync(repository, { recursive: true })
    expect(all.windows.restorableWindows(), 'a disk that is away').toEqual([{ workspace: all.folders.scratchFolder() }])
  })

  test('puts the folder first that it was given', async () => {
    const all = createTestWindows()
    const [one, two, three] = [all.folder('one'), all.folder('two'), all.folder('three')]
    await all.open(one)
    await all.open(two)
    // A folder that is already in the list moves to the front and isn't added twice. One that is
    // not in it is put before the others.
    expect(all.windows.startFirstEngine(two).map(({ workspace }) => workspace)).toEqual([two, one])
    expect(all.windows.startFirstEngine(three).map(({ workspace }) => workspace)).toEqual([three, one, two])
    // The Engine has been started although no window of this folder is open yet.
    expect(all.engines.of(three).log).toEqual(['start'])
  })

  test('shows the other windows only after the first, and forgets none when it is ended meanwhile', async () => {
    const all = createTestWindows()
    for (const folder of [null, all.folder('one'), all.folder('two')]) await all.open(folder)
    const before = kept(all)
    all.beginsQuitting()

    const next = createTestWindows({ root: all.root })
    void next.windows.restoreWindows(next.windows.restorableWindows())
    // After 40 ms one window is there and two are still to come. The file must list all three even
    // now, or an end at this moment would lose the two that haven't opened.
    await next.clock.advance(40)
    expect(next.shell.windows.all()).toHaveLength(1)
    expect(kept(next)).toEqual(before)
    await next.clock.advance(1_000)
    expect(next.shell.windows.all()).toHaveLength(3)
  })
})

// The file says dark and the system of the test shell is light, so each result tells which source
// was used. "none" from the page means that it follows the system, and this outranks the file. A
// promise that stays open runs into the limit of 200 ms, after which the file is asked.
test.each([
  ['the theme that a page has just stored', () => 'light', '#f4f7fc'],
  ['the colours of the system when the page follows them', () => 'none', '#f4f7fc'],
  ['what the files say when the page is slow', () => new Promise(() => {}), '#05070b'],
])('a new window begins in %s', async (_, getItem, background) => {
  const all = createTestWindows()
  const folder = all.shell.app.pageStorage.folder
  mkdirSync(folder, { recursive: true })
  // storedDark is declared further down. That works because this body runs after the whole module
  // has been evaluated.
  writeFileSync(join(folder, '1.log'), storedDark)
  const { window } = await all.open(null)
  expect(all.shell.seen.look(window).background).toBe('#05070b')
  all.shell.pageOf(window).globals.localStorage = { getItem }
  const opened = all.windows.createAppWindow(null)
  // Must be more than the 200 ms for which a page is waited for.
  await all.clock.advance(300)
  expect(all.shell.seen.look(await opened).background).toBe(background)
})

/** The log of a browser's storage in which the theme is "dark". */
const storedDark = (() => {
  // 29 characters, so its length fits into one byte below 128.
  const key = '_app://ridavuz\0\x01ridavuz.theme'
  const change = Buffer.from(`\x01${String.fromCharCode(key.length)}${key}\x05\x01dark`, 'latin1')
  // Header and batch head in one: 7 bytes for the record, then 8 for the sequence and 4 for the
  // count. The length at byte 4 is 12 + 37 = 49, byte 6 marks a whole record, byte 7 makes the
  // sequence 1, and byte 15 makes the count 1.
  const head = Buffer.alloc(7 + 12)
  head.writeUInt16LE(12 + change.length, 4)
  head[6] = 1
  head[7] = 1
  head[15] = 1
  return Buffer.concat([head, change])
})()

describe('a window that the browser refuses', () => {
  test('takes no other with it, and none at all is an error', async () => {
    const all = createTestWindows()
    const { open } = all.shell.windows
    const refused = new Error('No window')
    let left = 1
    // Refuses the first window and passes later ones to the real function, which was taken out
    // before it is replaced here.
    all.shell.windows.open = (options) => (left-- > 0 ? Promise.reject(refused) : open(options))
    const opened = all.windows.restoreWindows([{ workspace: null }, { workspace: all.folder('one') }])
    await all.clock.advance(1_000)
    expect((await opened).map((window) => all.contextOf(window).folder)).toEqual([all.folder('one')])
    // The refusal is reported and not thrown as long as another window opened. The refused window
    // is not kept in the file either.
    expect([kept(all).length, all.heard.errors]).toEqual([1, [['restore window', refused]]])

    const next = createTestWindows()
    next.shell.windows.open = () => Promise.reject(refused)
    // Here the attempt to open a new window instead is refused too, so the error reaches the
    // caller.
    await expect(next.windows.restoreWindows([{ workspace: null }])).rejects.toBe(refused)
    let tries = 0
    const last = createTestWindows()
    const { open: opens } = last.shell.windows
    last.shell.windows.open = (options) => (tries++ === 0 ? Promise.reject(refused) : opens(options))
    // The only entry is refused, but the second try succeeds, so the result has one window and no
    // error.
    expect(await last.windows.restoreWindows([{ workspace: null }]), 'a new one instead').toHaveLength(1)
  })
})

describe('a page', () => {
  test('that loads anew or crashes loses its streams, and no other', async () => {
    const all = createTestWindows()
    const [one, other] = [await all.open(null), await all.open(null)]
    const page = all.shell.pageOf(one.window)
    const stream = () => {
      const abort = new AbortController()
      one.subscriptions.set(`${Math.random()}`, abort)
      return abort.signal
    }
    const elsewhere = new AbortController()
    other.subscriptions.set('other', elsewhere)
    const [first, second] = [stream(), stream()]
    // A change after the # stays within the same document, so its streams go on. The reload below
    // ends them all and empties the map.
    await page.goTo('app://ridavuz/index.html#/settings')
    expect(first.aborted).toBe(false)
    await Promise.all([one.window.page.reload(), all.clock.advance(100)])
    expect([first.aborted, second.aborted, one.subscriptions.size]).toEqual([true, true, 0])
    const third = stream()
    await page.crashes()
    // The crash ends the stream opened since the reload. The other window's stream goes on, and
    // both windows keep their contexts, since a crashed page doesn't close its window.
    expect([third.aborted, elsewhere.signal.aborted, all.windowContexts.size]).toEqual([true, false, 2])
  })

  test('learns that its Engine was replaced by another build, until it has loaded anew', async () => {
    const all = createTestWindows()
    const folder = all.folder('one')
    const context = await all.open(folder)
    const engine = all.engines.of(folder)
    engine.becomes({ state: 'ready', commit: 'aaa' })
    engine.becomes({ state: 'reconnecting' })
    engine.becomes({ state: 'ready', commit: 'aaa' })
    // Losing the connection and coming back with the same commit is no update. Only a different
    // commit is one.
    expect(context.updated).toBe(false)
    engine.becomes({ commit: 'bbb' })
    expect(context.updated).toBe(true)
    await Promise.all([context.window.page.reload(), all.clock.advance(100)])
    // Loading anew makes bbb the commit to compare with from now on, which clears the mark.
    expect([context.updated, context.startCommit]).toEqual([false, 'bbb'])
    expect(all.engines.released).toEqual([folder])
  })
})

test('a window that goes to another folder leaves its Engine to who still uses it, and hears only the new one', async () => {
  const all = createTestWindows()
  const [one, two] = [all.folder('one'), all.folder('two')]
  const [first, second] = [await all.open(one), await all.open(one)]
  all.windows.switchWindowFolder(first, two)
  // The second window still uses the old folder, so its Engine isn't idle. Unlike a window that
  // gets its first folder, this one changes its slot to that of the new folder.
  expect([all.engines.idle(), first.slot, kept(all)[0]]).toEqual([[], `workspace:${two}`, [`workspace:${two}`, two]])
  all.windows.switchWindowFolder(second, two)
  expect(all.engines.idle()).toEqual([one])
  // Each of the two switches asks for a retry and then a start, even when the Engine is already in
  // use by the first window.
  expect(all.engines.of(two).log).toEqual(['retry', 'start', 'retry', 'start'])

  // Emptied so that the states heard during the switches don't count below.
  all.heard.states = []
  all.engines.of(one).becomes({ state: 'ready' })
  expect(all.heard.states).toEqual([])
  all.engines.of(two).becomes({ state: 'ready' })
  expect(all.heard.states).toEqual([first, second])
})

describe('closing a window', () => {
  test('waits until its page has saved, asks once, and stays when the person cancels', async () => {
    const all = createTestWindows()
    const { window } = await all.open(null)
    // Without a status from the page it isn't known whether the drafts are saved, so the window
    // has to stay.
    all.drafts.status = null
    await all.shell.person.closes(window)
    expect([window.closed, all.drafts.asked]).toEqual([false, 1])
    all.drafts.status = { saved: true, active: false }
    await all.shell.person.closes(window)
    expect([window.closed, kept(all)]).toEqual([true, []])
  })

  test.each([
    ['Cancel', false, 1],
    ['Close', true, 2],
  ])('with messages that wait: %s', async (answer, closed, asked) => {
    const all = createTestWindows()
    const { window } = await all.open(null)
    all.drafts.status = { saved: true, active: true }
    // Closed twice while the dialog is still open: the second attempt must neither open another
    // dialog nor ask the page again. The page is asked a second time after the answer Close, which
    // is why that case counts 2.
    await all.shell.person.closes(window)
    await all.shell.person.closes(window)
    const [dialog, another] = all.shell.seen.dialogs
    expect(another).toBeUndefined()
    expect(dialog!.options).toMatchObject({ message: 'Messages are still waiting to be sent.', default: 1, cancel: 1 })
    await dialog!.answer(answer)
    // Lets the work that follows the answer finish, without moving the time.
    await all.clock.advance(0)
    expect([window.closed, all.drafts.asked]).toEqual([closed, asked])
  })

  test('a program in a terminal ends only when the person says so', async () => {
    const all = createTestWindows()
    const { window } = await all.open(null)
    all.terminals.busy = true
    // The answers are used up in order: the first closing gets Cancel, the second End terminal.
    all.shell.person.willAnswer('Cancel', 'End terminal')
    await all.shell.person.closes(window)
    await all.clock.advance(0)
    expect(window.closed).toBe(false)
    await all.shell.person.closes(window)
    await all.clock.advance(0)
    expect(window.closed).toBe(true)
  })

  test('asks nothing while the application ends', async () => {
    const all = createTestWindows()
    const { window } = await all.open(null)
    all.beginsQuitting()
    await all.shell.person.closes(window)
    // The window closes without a question, yet its entry stays, so that the next start can bring
    // it back.
    expect([window.closed, all.drafts.asked, kept(all).length]).toEqual([true, 0, 1])
  })
})
