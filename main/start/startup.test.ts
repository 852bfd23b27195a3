/*
 * Checks how the host begins, what another start does to a run that is there, and what closing the
 * last window leads to. The first tests run the whole host on a shell in memory, with a test clock
 * that elapse() moves on. The test of a run that is ending, and those of the last window, give
 * hand-made needs to a single function instead, so that they can switch its answers themselves.
 * Results are read from what the fake shell, the Engine programs and the history have recorded.
 */
import { describe, expect, test } from 'vitest'
import { pause } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import { createFakeShell, type Lack } from '#desktop/fake/fakeShell.ts'
import { createComingBack } from './comingBack.ts'
import { watchLastWindow } from './lastWindow.ts'
import { createTestHost, type TestHostOptions } from './testing/host.ts'

async function startHost(options?: TestHostOptions) {
  const host = createTestHost(options)
  // Not awaited here: the start may wait for the test clock, which stands still until elapse()
  // moves it. Awaiting it first could hang the test.
  const started = host.begin()
  await host.elapse(500)
  await started
  return host
}

describe('the start', () => {
  test('opens what it was asked for, once there are windows', async () => {
    const { shell } = await startHost({ words: ['ridavuz://settings'] })
    expect(shell.windows.all().map(({ page }) => page.url)).toEqual(['app://ridavuz/index.html#/settings'])
  })

  test('follows all the links that an ending run has passed on', async () => {
    const { shell } = await startHost({ words: ['ridavuz://settings', 'ridavuz://c/1', 'ridavuz://c/2'] })
    // Three links end in one window, which shows the last of them.
    expect(shell.windows.all().map(({ page }) => page.url)).toEqual(['app://ridavuz/index.html#/c/2'])
  })

  test('without a browser ends with an error, and with it the Engine that had begun before', async () => {
    const host = createTestHost()
    const { programs, shell } = host
    // Fails after 300 ms, within the 500 that pass below. The Engine is begun before the browser
    // in runStartup, so one program runs by then, and it must be stopped before the exit with code
    // 1.
    const start = () => pause(host.clock, 300).then(() => ({ kind: 'failed', reason: 'no_display', message: 'None' }))
    Object.assign(shell.app, { start })
    void host.begin()
    await host.elapse(500)
    expect(programs.map(({ exit }) => exit)).toMatchObject([{ signal: 'SIGTERM' }])
    expect(shell.seen.ending).toEqual({ code: 1, relaunch: null })
  })

  test('brings back the windows of the last run, with one Engine for each folder', async () => {
    const first = await startHost()
    const [one, two] = [first.project('one'), first.project('two')]
    for (const folder of [one, two, one]) await first.windows.createAppWindow(folder)
    // The window that the start itself had opened goes, so that the three opened above are left to
    // be restored.
    await first.shell.person.closes(first.shell.windows.all()[0]!)
    await first.quit.forceQuit()
    const next = await startHost({ userData: first.userData })
    const folders = [...next.windowContexts.values()].map(({ folder }) => folder)
    // Three windows come back in their old order, but two of them share a folder, so two programs
    // are enough.
    expect([folders, next.programs.length]).toEqual([[one, two, one], 2])
  })

  test('keeps the folder that it was given among the recent ones', async () => {
    const folder = createTestHost().project('given')
    const { history } = await startHost({ folder })
    expect(history.recentFolders()).toEqual([folder])
  })

  test('looks after an Engine that a killed run left in a folder without a window', async () => {
    const host = createTestHost()
    host.leave(host.project('left'))
    const started = host.begin()
    await host.elapse(1000)
    await started
    // The first Engine is launched at the very beginning; the one left behind is taken over only
    // after the windows are restored, hence this order.
    expect(host.engines.allEngines().map(({ view }) => view.source)).toEqual(['launched', 'adopted'])
  })

  test('hears of another start meanwhile, and opens no window more for it', async () => {
    const host = createTestHost()
    const started = host.begin()
    // Both events arrive before the start has opened its window. That one window has to do for all
    // three requests.
    void host.shell.person.startsAgain()
    void host.shell.person.activates()
    await host.elapse(500)
    await started
    expect(host.shell.windows.all()).toHaveLength(1)
  })
})

describe('another start', () => {
  test('brings the window forward that the person had last, or follows its link there', async () => {
    const { shell, windows, elapse } = await startHost()
    const [one, two] = [shell.windows.all()[0]!, await windows.createAppWindow(null)]
    await shell.person.focuses(one)
    // No window has the focus now, and the next line minimizes the first one as well. It must
    // still be found as the one used last, not the newer one.
    await shell.person.focuses(null)
    await shell.person.minimizes(one)
    await shell.person.startsAgain()
    expect([one.minimized, one.focused]).toEqual([false, true])
    await shell.person.focuses(two)
    await shell.person.startsAgain({ arguments: ['ridavuz://c/abc'] })
    await elapse(100)
    // Only the second window, focused last, has followed the link; the address of the first still
    // has no hash.
    expect(shell.windows.all().map(({ page }) => page.url.split('#')[1])).toEqual([undefined, '/c/abc'])
  })

  test('opens the folder that it names, as seen from where it was started, in one window', async () => {
    const { project, home, shell, windowContexts, history, elapse } = await startHost()
    const folder = project('named')
    // Once as a full path and once as a bare name, which is resolved against the folder of that
    // start. Both mean the same folder, so the second round must find the window of the first.
    for (const named of [folder, 'named']) {
      await shell.person.startsAgain({ arguments: [named], folder: home })
      await elapse(100)
    }
    // expect.anything() doesn't match null, so the window from the start must have a folder too.
    expect([...windowContexts.values()].map((one) => one.folder)).toEqual([expect.anything(), folder])
    expect([shell.windows.focused, history.recentFolders()]).toEqual([shell.windows.all()[1], [folder]])
  })

  test('while this run ends is for the next one, or for this one after all when the person stays', async () => {
    const shell = createFakeShell()
    // Takes the place of the shell's own onSecondInstance below, so that the test itself tells of
    // other starts.
    const started = createSignal<[{ arguments: string[]; folder: string }]>()
    const start = (...words: string[]) => started.tell({ arguments: words, folder: '/' })
    const heard: string[][] = []
    let stopping = true
    const comingBack = createComingBack({
      shell: { app: Object.assign(Object.create(shell.app), { onSecondInstance: started.on }) },
      clock: shell.clock,
      links: {
        initDeepLinks() {},
        handleDeepLink() {},
        // push() returns the new length, so this notes the words and in the same step answers that
        // a link was taken.
        takeDeepLinkArg: (words) => heard.push([...words]) > 0,
        async showFolder() {},
      },
      quit: { isStopping: () => stopping },
      folderToOpen: () => null,
      menuTargetWindow: () => null,
      showAnyWindow: async () => {},
      logError() {},
    })
    comingBack.listen()
    start('ridavuz://c/1')
    start('ridavuz://c/2')
    await shell.clock.advance(2_000)
    // Both starts are held back while the run is stopping, however long that takes. Once it goes
    // on after all, they are handled in the order in which they came.
    expect(heard).toEqual([])
    stopping = false
    await shell.clock.advance(500)
    expect(heard).toEqual([['ridavuz://c/1'], ['ridavuz://c/2']])

    stopping = true
    start('ridavuz://c/3')
    // A folder and a link in one start; the empty start after it must add nothing to the relaunch.
    start('/a/folder', 'ridavuz://c/4')
    start()
    // The shell still listens while it ends.
    shell.app.onWillQuit(() => start('ridavuz://c/5'))
    await shell.app.exit(0)
    const links = ['ridavuz://c/3', 'ridavuz://c/4', 'ridavuz://c/5']
    // The folder comes first although it was named after the first link, and the link that arrived
    // during the exit itself is still passed on.
    expect(shell.seen.ending).toEqual({ code: 0, relaunch: { arguments: ['/a/folder', ...links] } })
  })
})

describe('closing the last window', () => {
  // The title is used as data too: whether it begins with "quits" decides what is expected at the
  // end.
  test.each<[what: string, hides: boolean, lacks: Lack[]]>([
    ['quits', false, []],
    ['hides it when the application goes on without', true, []],
    ['quits where no window can hide', true, ['hide']],
  ])('%s', async (what, hides, lacks) => {
    const shell = createFakeShell({ lacks })
    const done: string[] = []
    watchLastWindow({
      shell,
      system: 'linux',
      // Panels don't count as windows here, so closing the second window is closing the last one
      // while the panel is still open.
      isFloatingWindow: (window) => shell.seen.look(window).kind === 'panel',
      quit: { isQuitting: () => false, quitWithConfirmation: async () => void done.push('quits') },
      tray: { hidesLastWindow: () => hides, updateTray: () => void done.push('shows the tray') },
    })
    const [first, last] = [await shell.openWindow(), await shell.openWindow()]
    const floating = await shell.openWindow({ kind: 'panel' })
    await shell.person.closes(first)
    expect([first.closed, done]).toEqual([true, []])
    await shell.person.closes(last)
    const quits = what.startsWith('quits')
    // The last window is never really closed by this: it stays visible while the application is
    // asked to quit, or is hidden. In the third case hiding is wanted, but the shell can't do it,
    // so it quits.
    expect([last.closed, last.visible, done]).toEqual([false, quits, [quits ? 'quits' : 'shows the tray']])
    await shell.person.closes(floating)
    expect(floating.closed).toBe(true)
  })
})
