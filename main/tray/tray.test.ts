/*
 * Checks when the tray icon appears, what it offers and when windows may hide, together with the
 * store of choices that it depends on. `createWorld` joins a real tray and a real preferences
 * store to a fake desktop. A test then opens windows, reports routines or an agent's state, or
 * acts through `shell.person`, and compares what `look` reads off the icon. Callbacks and failures
 * land in one `log`, in the order in which they happen. The last group leaves the tray out and
 * checks the preferences file itself.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import type { ComputerUseState } from '#core/records/computerUse.ts'
import type { Lack } from '#desktop/fake/fakeShell.ts'
import type { MenuItem } from '#desktop/shell.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { createPageActions } from '#main/menu/actions.ts'
import type { Environment } from '#main/run/run.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { createAppPrefs } from './appPrefs.ts'
import { createTray, shouldHideToTray } from './tray.ts'

const build = { version: '0.10.5', packaged: false, platform: 'linux' as const }

/**
 * Each call builds windows, preferences, tray and log anew, so nothing carries over from one test
 * to the next. `lacks` names what the fake desktop can't do.
 */
function createWorld({
  system = 'linux' as NodeJS.Platform,
  lacks = [] as Lack[],
  environment = { RIDAVUZ_TASKS_DIR: '/tasks' } as Environment,
} = {}) {
  const world = createTestWindows({ lacks })
  const { shell, clock, texts, windowContexts, windows, userData } = world
  const appPrefs = createAppPrefs({ userData, build })
  const log: string[] = []
  const tray = createTray({
    shell,
    system,
    environment,
    windowContexts,
    texts,
    appPrefs,
    // Panels are the floating windows here: a visible one doesn't count as a window in sight.
    isFloatingWindow: (window) => shell.seen.look(window).kind === 'panel',
    runAction: createPageActions({ clock, windows }),
    scheduleChanged() {},
    logError: (_, error) => void log.push(`${error}`),
  })
  // Has to run before a window opens, because the tray follows only windows that are opened after
  // it.
  tray.initTray({ open: () => log.push('open'), quit: () => log.push('quit') })
  return {
    ...world,
    appPrefs,
    tray,
    log,
    /** What the icon says and offers; null when it isn't there. */
    look: () => shell.seen.tray && [shell.seen.tray.tooltip, ...shell.seen.tray.menu.map(read)],
  }
}

/**
 * Gives lines such as 'Pause' or '1 active automation (off)'. Only an explicit `enabled: false` is
 * marked; an item without the field counts as usable.
 */
const read = (item: MenuItem) =>
  item.kind === 'separator' ? '--' : `${item.label}${item.enabled === false ? ' (off)' : ''}`

/**
 * The end of every menu, whatever stands above it.
 */
const always = ['Open Ridavuz', 'New session', 'Quit Ridavuz']

test.each<[platform: NodeJS.Platform, automations: number, keepInTray: boolean, otherWindows: number, hides: boolean]>([
  ['darwin', 0, false, 0, true],
  ['darwin', 0, false, 1, false],
  ['linux', 0, false, 0, false],
  ['linux', 1, false, 0, true],
  ['win32', 0, true, 0, true],
  ['win32', 2, true, 1, false],
])(
  'on %s with %i routines, kept in the tray %s, %i other windows: hides %s',
  (platform, automations, keep, others, hides) => {
    // Another window outweighs every reason to hide, as the last row shows with both routines and
    // the preference set. Without one, macOS needs no further reason, while the other systems need
    // a routine or the preference.
    expect(shouldHideToTray({ platform, automations, keepInTray: keep, otherWindows: others })).toBe(hides)
  },
)

describe('routines', () => {
  test('are counted once for each store, by the page that sees most', async () => {
    const told = async (environment: Environment) => {
      const world = createWorld({ environment })
      const [one, two] = [world.folder('one'), world.folder('two')]
      // Three pages: two in the first folder, which see 3 and 2 routines, and one in the second,
      // which sees 3.
      for (const [folder, count] of [
        [one, 3],
        [one, 2],
        [two, 3],
      ] as const)
        world.tray.handlers['vl:tray-set-automations'](await world.open(folder), count)
      return world.look()![0]
    }
    // One store for all three pages, so the largest count stands: max(3, 2, 3) = 3. With a store
    // for each folder, as below, it is max(3, 2) + 3 = 6.
    expect(await told({ RIDAVUZ_TASKS_DIR: '/tasks' })).toBe('Ridavuz · 3 active automations')
    // A store inside each folder.
    expect(await told({ RIDAVUZ_RUNTIME_DIR: 'runtime' })).toBe('Ridavuz · 6 active automations')
  })

  test('keep the application, and its icon stays as long as no window is to be seen', async () => {
    const { tray, look, open, clock } = createWorld()
    const { window } = await open(null)
    // On Linux, without routines or the preference, closing the last window doesn't hide it, and
    // there is no icon.
    expect([tray.hidesLastWindow(), look()]).toEqual([false, null])
    tray.setActiveAutomations(window.page.id, 1, 'store')
    const one = ['1 active automation (off)', '--', ...always]
    expect([tray.hidesLastWindow(), look()]).toEqual([true, ['Ridavuz · 1 active automation', ...one]])
    await window.hide()
    await clock.advance(0)
    // A count that is no finite number is taken as 0 and removes the page's entry. The icon now
    // stays only because the hidden window leaves none in sight, so its tooltip is the bare name.
    tray.setActiveAutomations(window.page.id, Number.NaN, 'store')
    expect([tray.hasActiveAutomations(), look()]).toEqual([false, ['Ridavuz', ...always]])
    await window.show()
    await clock.advance(0)
    // With a window visible again and no other reason left, the icon goes.
    expect(look()).toBeNull()
  })

  test('of a closed window count no more', async () => {
    const { tray, look, open, shell } = createWorld()
    // The second window stays open and visible. Otherwise the icon would remain after the first
    // one closes, as the way back.
    const [one] = [await open(null), await open(null)]
    tray.setActiveAutomations(one.window.page.id, 5000, 'store')
    // 5000 is cut to the upper limit of 1000.
    expect(look()![0]).toBe('Ridavuz · 1000 active automations')
    await shell.person.closes(one.window)
    expect(look()).toBeNull()
  })
})

test('where windows always hide, the icon is the way back; where there is no place for it, none hides', async () => {
  const mac = createWorld({ system: 'darwin' })
  const { window } = await mac.open(null)
  // Read from left to right: no icon at first, then `hidesLastWindow` puts one there before it
  // answers true. That is why the hidden window below has its way back.
  expect([mac.look(), mac.tray.hidesLastWindow()]).toEqual([null, true])
  await window.hide()
  expect(mac.look()).toEqual(['Ridavuz', ...always])

  const none = createWorld({ lacks: ['tray'] })
  none.appPrefs.writeAppPrefs({ keepInTray: true })
  // The preference alone would allow hiding, but the icon can't be shown, so both answers are
  // false.
  expect([none.tray.updateTray(), none.tray.hidesLastWindow()]).toEqual([false, false])
})

test('its menu does what it says', async () => {
  const { shell, appPrefs, log, open, clock } = createWorld()
  // The tray hears of the change and shows its icon, though no window has been opened yet.
  appPrefs.writeAppPrefs({ keepInTray: true })
  await shell.person.clicksTray()
  await shell.person.choosesInTray('Quit Ridavuz')
  expect(log).toEqual(['open', 'quit'])
  const { window } = await open(null)
  await window.hide()
  await shell.person.choosesInTray('New session')
  await clock.advance(0)
  // Without a `newSession` callback the command goes to a window: the hidden one is shown again
  // and its page receives the action.
  expect([window.visible, shell.pageOf(window).pushed('vl:run-action')]).toEqual([true, [['app.new']]])
  // The window is visible by now, so the preference was the icon's last reason.
  appPrefs.writeAppPrefs({ keepInTray: false })
  expect(shell.seen.tray).toBeNull()
})

describe('the agent at this computer', () => {
  // Running but without sessions, which doesn't count as active. Each row below changes just what
  // it is about.
  const off: ComputerUseState = {
    platform: 'linux',
    available: true,
    enabled: true,
    running: true,
    mode: 'ready',
    cleanupPending: false,
    permissions: { accessibility: 'granted', screenRecording: 'granted' },
    checks: [],
    sessions: [],
    pendingConsent: null,
    error: null,
  }
  const session = { sessionId: 's', target: null, mode: null, action: null }
  // What follows 'Pause' or 'Resume' whenever the agent is active and settings can be opened.
  const controls = ['Stop', 'Revoke access', 'This computer', '--', ...always]

  test.each<[what: string, state: Partial<ComputerUseState>, lines: string[] | null]>([
    ['waits', {}, null],
    ['uses one program', { sessions: [session] }, ['Computer Use · 1 active app (off)', 'Pause']],
    ['uses two', { sessions: [session, session] }, ['Computer Use · 2 active apps (off)', 'Pause']],
    ['is paused', { mode: 'paused' }, ['Computer Use · Paused (off)', 'Resume']],
    ['clears up', { running: false, cleanupPending: true }, ['Computer Use · 1 active app (off)', 'Pause']],
  ])('%s', (_, state, lines) => {
    // The row that clears up has no sessions and still says 1, because the number shown is never
    // below one.
    const { tray, look } = createWorld()
    tray.setTrayComputerUse({ ...off, ...state }, { control: async () => {}, openSettings() {} })
    expect(look()).toEqual(lines && ['Ridavuz · Computer Use active', ...lines, ...controls])
  })

  test('is told from here what to do, and a failure of that is only noted', async () => {
    const { shell, tray, log } = createWorld()
    const control = async (operation: string) => {
      log.push(operation)
      // Rejects after noting the operation, so the log gets both the operation and the error.
      throw new Error('gone')
    }
    tray.setTrayComputerUse({ ...off, mode: 'paused' }, { control })
    // No `openSettings` was given, so the menu has no entry for it.
    expect(tray.computerUseTrayItems().map(read)).not.toContain('This computer')
    for (const item of ['Resume', 'Stop', 'Revoke access']) await shell.person.choosesInTray(item)
    // The failures start with 'Error' and are filtered out. All three operations being there shows
    // that one failure doesn't stop the next.
    expect(log.filter((line) => !line.startsWith('Error'))).toEqual(['resume', 'stop', 'revoke'])
  })
})

describe('choices about the application', () => {
  const usual = { keepInTray: false, ghAccountLookup: true }

  test('are kept in a file that only the person may read', () => {
    const userData = join(temporaryFolder(), 'data')
    const prefs = createAppPrefs({ userData, build })
    const heard: unknown[] = []
    prefs.onAppPrefsChange((now) => heard.push(now))
    expect(prefs.readAppPrefs()).toEqual(usual)
    prefs.writeAppPrefs({ ghAccountLookup: false })
    // The second patch names only its own field, so the false from the first one must survive it.
    const kept = prefs.writeAppPrefs({ keepInTray: true })
    expect([kept, heard.length]).toEqual([{ keepInTray: true, ghAccountLookup: false }, 2])
    const path = join(userData, 'app-prefs.json')
    expect(readFileSync(path, 'utf8')).toBe('{\n  "keepInTray": true,\n  "ghAccountLookup": false\n}\n')
    // The mask leaves only the permission bits: reading and writing for the owner, nothing for
    // others.
    expect(statSync(path).mode & 0o777).toBe(0o600)
    // A new store has nothing in memory, so this answer comes from the disk.
    expect(createAppPrefs({ userData, build }).readAppPrefs()).toEqual(kept)
  })

  test.each(['', 'null', '{"keepInTray":true}', '{"keepInTray":true,"ghAccountLookup":true,"more":1}'])(
    'are the usual ones when the file says %j',
    (text) => {
      const userData = temporaryFolder()
      writeFileSync(join(userData, 'app-prefs.json'), text)
      // The last two texts are valid JSON with `keepInTray` true, but one lacks a field and the
      // other has one too many. Neither is taken over in part.
      expect(createAppPrefs({ userData, build }).readAppPrefs()).toEqual(usual)
    },
  )

  test('that could not be written do not hold', () => {
    const file = join(temporaryFolder(), 'file')
    writeFileSync(file, '')
    // A plain file stands where the folder should be, so nothing can be created below it.
    const prefs = createAppPrefs({ userData: file, build })
    expect(() => prefs.writeAppPrefs({ keepInTray: true })).toThrow()
    expect(prefs.keepInTray()).toBe(false)
  })
})
