/*
 * Checks the application menu by building it on a simulated shell and then reading it or choosing
 * from it. `createWorld` joins the menu to real page actions and test windows, with simple
 * services in place of the rest; `read` turns the menu into lines that can be compared. Commands
 * are chosen by id or label, and their effect is seen in what was pushed to a page, in the windows
 * or in the log. Page actions wait on the clock when a page is loading, so those tests advance it
 * by hand.
 */
import { describe, expect, test } from 'vitest'
import type { MenuItem, ShellWindow } from '#desktop/shell.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { createPageActions } from './actions.ts'
import { type ApplicationMenuNeeds, createApplicationMenu, type MenuServices } from './menu.ts'

/**
 * `given` serves twice: `system`, `packaged` and `pagesCan` are picked out by name, and the whole
 * of it is spread over the services last, so that a test can replace any one of them.
 */
function createWorld(
  given: Partial<Pick<ApplicationMenuNeeds, 'system' | 'packaged' | 'pagesCan'>> & Partial<MenuServices> = {},
) {
  const world = createTestWindows()
  const { shell, clock, texts, windows, windowContexts, folders } = world
  const log: string[] = []
  const menu = createApplicationMenu({
    shell,
    texts,
    windowContexts,
    windows,
    system: given.system ?? 'linux',
    packaged: given.packaged ?? false,
    pagesCan: given.pagesCan ?? (() => true),
    name: 'Ridavuz',
    appEntryUrl: 'app://ridavuz/index.html',
    runAction: createPageActions({ clock, windows }),
    // Errors go to the same log as reloads, so a test that compares the whole log also notices a
    // failure.
    logError: (_, error) => void log.push(`${error}`),
    services: {
      // Keeps the usual keys, as for a person who has chosen none of their own.
      menuAccelerator: (_, usual) => usual,
      chooseFolderForWindow: folders.chooseFolderForWindow,
      reloadWindow: async ({ folder }) => void log.push(`reload ${folder}`),
      copyDiagnosticsMenuItem: () => ({ id: 'copy-diagnostics', label: 'Copy diagnostics' }),
      updateMenuItem: () => ({ id: 'update', label: 'Check for updates…' }),
      floatingMenuItems: () => [],
      // A window that a test opens with the kind `panel` counts as floating.
      isFloatingWindow: (window) => shell.seen.look(window).kind === 'panel',
      followedMainWindow: () => null,
      ...given,
    },
  })
  menu.rebuildApplicationMenu()
  return {
    ...world,
    menu,
    log,
    /** The actions that a window's page was given. */
    actions: (window: ShellWindow) => shell.pageOf(window).pushed('vl:run-action').flat(),
  }
}

type Item = Exclude<MenuItem, { kind: 'separator' }>

/** The menu as text: a line for each item, with its keys. */
function read(items: readonly MenuItem[], inside = ''): string[] {
  // Goes down into submenus with two more spaces for each level. An item without a label shows its
  // role in brackets, and one that is there for its keys alone ends in `hidden`, as the second
  // `Zoom in` does with `CmdOrCtrl+=`.
  return items.flatMap((item) => {
    if (item.kind === 'separator') return [`${inside}--`]
    const name = item.label ?? `(${item.role})`
    const keys = item.accelerator ? ` ${item.accelerator}` : ''
    return [
      `${inside}${name}${keys}${item.visible === false ? ' hidden' : ''}`,
      ...read(item.items ?? [], `${inside}  `),
    ]
  })
}

test('the whole menu, in a checkout on Linux', () => {
  // The defaults apply: Linux, not packaged, and pages that can do everything. That is why the
  // items for reloading, the developer tools and the gallery are in the list.
  const { shell } = createWorld()
  expect(read(shell.seen.menu)).toEqual([
    'File',
    '  New session CmdOrCtrl+N',
    '  New window CmdOrCtrl+Shift+N',
    '  Open folder… CmdOrCtrl+O',
    '  --',
    '  Settings… CmdOrCtrl+,',
    '  --',
    '  Voice',
    '  --',
    '  (quit)',
    '(edit_menu)',
    'View',
    '  (reload)',
    '  (force_reload)',
    '  (developer_tools)',
    '  --',
    '  Actual size CmdOrCtrl+0',
    '  Zoom in CmdOrCtrl+Plus',
    '  Zoom in CmdOrCtrl+= hidden',
    '  Zoom out CmdOrCtrl+-',
    'Go',
    '  Search CmdOrCtrl+K',
    '  --',
    '  Open models',
    '  Open Customize',
    '  Open plugins',
    '(window_menu)',
    'Help',
    '  Keyboard shortcuts CmdOrCtrl+/',
    '  --',
    '  Check for updates…',
    '  --',
    '  Report a bug',
    '  Copy diagnostics',
    '  Contact support',
    '  --',
    '  Component gallery',
  ])
})

test('macOS has its own first menu; an installed program has nothing for developers; others add their items', () => {
  const { shell } = createWorld({
    system: 'darwin',
    packaged: true,
    floatingMenuItems: () => [{ label: 'Show on desktop' }],
  })
  const lines = read(shell.seen.menu)
  // Twelve lines of the first menu, nine of File and the edit menu. Settings and quit have moved
  // out of File into the first menu, and File ends with `(close)` instead.
  expect(lines.slice(0, 22)).toEqual([
    'Ridavuz',
    '  (about)',
    '  --',
    '  Settings… CmdOrCtrl+,',
    '  --',
    '  (services)',
    '  --',
    '  (hide)',
    '  (hide_others)',
    '  (show_all)',
    '  --',
    '  (quit)',
    'File',
    '  New session CmdOrCtrl+N',
    '  New window CmdOrCtrl+Shift+N',
    '  Open folder… CmdOrCtrl+O',
    '  --',
    '  Show on desktop',
    '  Voice',
    '  --',
    '  (close)',
    '(edit_menu)',
  ])
  expect(lines).not.toContain('  (reload)')
  // Ends at `Contact support`: with the gallery gone, the line that stood before it is gone too.
  expect(lines.slice(-7)).toEqual([
    '  Keyboard shortcuts CmdOrCtrl+/',
    '  --',
    '  Check for updates…',
    '  --',
    '  Report a bug',
    '  Copy diagnostics',
    '  Contact support',
  ])
})

test("what pages can't do has no item, and leaves neither a line nor an empty menu behind", () => {
  // Pages can do `app.new` and nothing else here, so `New window`, `Settings…` and `Voice` drop
  // out of File.
  const { shell } = createWorld({ packaged: true, pagesCan: (action) => action === 'app.new' })
  const lines = read(shell.seen.menu)
  // Three lines stood between these groups in the full menu; one is left, since the groups between
  // them are empty.
  expect(lines.slice(0, 5)).toEqual([
    'File',
    '  New session CmdOrCtrl+N',
    '  Open folder… CmdOrCtrl+O',
    '  --',
    '  (quit)',
  ])
  expect(lines).not.toContain('Go')
  // These three don't depend on what pages can do, so they stay while `Keyboard shortcuts` and
  // `Report a bug` go.
  expect(lines.slice(-5)).toEqual(['Help', '  Check for updates…', '  --', '  Copy diagnostics', '  Contact support'])
})

test('shows the keys that the person has chosen, or none', () => {
  // `in` tells an action whose keys were taken away from one that was never changed. `app.palette`
  // is present with undefined and shows no keys; `app.new` is absent and keeps its usual ones.
  const own: Record<string, string | undefined> = { 'app.palette': undefined, 'app.connect': 'CommandOrControl+M' }
  const { shell } = createWorld({ menuAccelerator: (action, usual) => (action in own ? own[action] : usual) })
  const lines = read(shell.seen.menu)
  expect(lines).toEqual(expect.arrayContaining(['  Search', '  Open models CommandOrControl+M']))
})

describe('a command', () => {
  test('goes to the window that the person is in, and brings it forward', async () => {
    const { shell, open, actions } = createWorld()
    const [one, two] = [(await open(null)).window, (await open(null)).window]
    await shell.person.focuses(one)
    await shell.person.choosesInMenu('app.palette')
    // Now no window has the focus and `one` is minimized. The next command must still go to `one`,
    // where the person was last, and not to `two`.
    await shell.person.focuses(null)
    await shell.person.minimizes(one)
    await shell.person.choosesInMenu('app.settings')
    expect([actions(one), actions(two)]).toEqual([['app.palette', 'app.settings'], []])
    expect([one.minimized, one.focused]).toEqual([false, true])
  })

  test('waits for a page that is still loading', async () => {
    const { shell, open, actions, clock } = createWorld()
    const { window } = await open(null)
    void window.page.reload()
    // Lets the reload begin, so that the command meets a page that is loading.
    await clock.advance(0)
    await shell.person.choosesInMenu('app.new')
    // The action waits for the end of the load and 500 ms more. It arrives at 550 ms, which leaves
    // 50 for the load; one millisecond earlier nothing has been pushed.
    await clock.advance(549)
    expect(actions(window)).toEqual([])
    await clock.advance(1)
    expect(actions(window)).toEqual(['app.new'])
  })

  test('opens a window when there is none but the gallery: with a folder, or only the window that was asked for', async () => {
    const { shell, clock, windowContexts, actions, folders } = createWorld()
    // The gallery is a window of the shell but has no context, so it can't take a command, and one
    // must be opened.
    await shell.person.choosesInMenu('Component gallery')
    await shell.person.choosesInMenu('app.new_window')
    const [first] = windowContexts.values()
    expect([first!.folder, first!.window.page.url]).toEqual([null, 'app://ridavuz/index.html'])
    await clock.advance(1000)
    // The new window is itself what was asked for. Sending it the action as well could open
    // another.
    expect(actions(first!.window)).toEqual([])
    await shell.person.closes(first!.window)

    await shell.person.choosesInMenu('app.new')
    const [second] = windowContexts.values()
    // Here no folder was named, so the window gets the default one, unlike the `null` that
    // `app.new_window` asks for.
    expect(second!.folder).toBe(folders.defaultWindowFolder())
    // Long enough for the load and the 500 ms of settling after it.
    await clock.advance(1000)
    expect(actions(second!.window)).toEqual(['app.new'])
  })

  test('meant for a folder opens it in the window that the floating one speaks for, never in the gallery', async () => {
    // Read by the service when it is called, so it can be set after the menu has been built.
    let followed: ShellWindow | null = null
    const world = createWorld({ followedMainWindow: () => followed })
    const { shell } = world
    // A second main window without a folder. It shows that the folder went to the followed window
    // and not simply to the first.
    await world.open(null)
    const context = await world.open(null)
    followed = context.window
    const folder = world.folder('chosen')
    await shell.openWindow({ kind: 'panel' })
    shell.person.willAnswer(folder)
    await shell.person.choosesInMenu('Open folder…')
    // The followed window has taken the folder and no third one was opened.
    expect([...world.windowContexts.values()].map((one) => one.folder)).toEqual([null, folder])
    await shell.person.choosesInMenu('Component gallery')
    // With the gallery in front the command asks nothing, so the count of dialogs stays at the one
    // from before.
    await shell.person.choosesInMenu('Open folder…')
    expect(shell.seen.dialogs).toHaveLength(1)
  })

  test('that loads a page anew lets it store what it has first', async () => {
    const { shell, open, log, folder } = createWorld()
    const path = folder('one')
    await open(path)
    // On Linux the View menu is third, after File and the edit menu, and reload is its first item.
    const [reload] = (shell.seen.menu[2] as Item).items as Item[]
    // Run by hand with the focused window. The log then shows that it went through the
    // `reloadWindow` service, which got that window's context.
    reload!.run!(shell.windows.focused)
    expect(log).toEqual([`reload ${path}`])
  })
})

test('the gallery has a name of its own, whatever its document says', async () => {
  const { shell, clock } = createWorld()
  await shell.person.choosesInMenu('Component gallery')
  const [window] = shell.windows.all()
  // Does what a document does when it brings its own title. The gallery sets its name again once
  // the page has loaded, so the clock has to pass that point.
  window!.setTitle('Ridavuz')
  await clock.advance(1000)
  expect(shell.seen.look(window!).title).toBe('Component gallery')
})

test('support is reached by e-mail', async () => {
  const { shell } = createWorld()
  await shell.person.choosesInMenu('Contact support')
  expect(shell.seen.opened).toEqual([{ url: 'mailto:support@ridavuz.invalid' }])
})

test('there is one gallery, and it comes forward when it is asked for again', async () => {
  const { shell, clock, windowContexts, menu } = createWorld()
  // Both calls come before any window is there. The first stores its promise before it waits, so
  // the second finds it and opens nothing.
  await Promise.all([menu.openGalleryWindow(), menu.openGalleryWindow()])
  const [gallery] = shell.windows.all()
  // The zero shows that the gallery is not counted among the main windows.
  expect([shell.windows.all().length, gallery!.page.url, windowContexts.size]).toEqual([
    1,
    'app://ridavuz/index.html#/gallery',
    0,
  ])
  await shell.person.minimizes(gallery!)
  await menu.openGalleryWindow()
  await clock.advance(0)
  expect([gallery!.minimized, gallery!.focused]).toEqual([false, true])
  // Closing makes the gallery forget its window. Otherwise the next call would try to bring
  // forward one that is gone.
  await gallery!.destroy()
  await menu.openGalleryWindow()
  expect(shell.windows.all()).toHaveLength(1)
})
