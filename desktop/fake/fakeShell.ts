/**
 * A desktop shell in memory, for the tests of whatever the host builds on one. It *is* a `Shell`; beside that it has a
 * person, a computer and pages that a test lets act, and it shows what they would see:
 *
 * ```ts
 * const shell = createFakeShell()
 * startQuitting({ shell, clock: shell.clock })
 * const window = await shell.openWindow()
 * shell.pageOf(window).listen('vl:check-drafts', …)
 *
 * shell.person.willAnswer('Cancel')
 * await shell.person.closes(window)
 *
 * expect(shell.seen.dialogs[0]?.options.message).toBe('Stop running tasks and quit?')
 * expect(window.closed).toBe(false)
 * ```
 *
 * How it keeps to the real one (`likeTheReal.test.ts` lets both tell the same story):
 * - Nothing that comes from the browser happens inside the call that causes it. `await` what a person or page does:
 *   when it completes, the host's listeners have heard, and what they did at once is done. What they do later needs
 *   time: `await shell.clock.advance(ms)`. No other clock runs here.
 * - A window opens like this: `prepare`, `onOpened`, the page's code (`script` below), the answer of `open`; then by the
 *   clock `onLoaded` and `onPainted`. `openWindow` waits for all of it. `page.load` and `reload` wait for `onLoaded`.
 * - Placing, minimising, showing and focusing are orders: `await window.minimize()` has given it, and `minimized` follows
 *   a moment later (`clock.advance(0)`). A window that goes out of sight leaves the keyboard to the one before it.
 * - Closing asks `windows.onClose`, then the window's own `onClose`; both hear it, refused or not. When a person closes a
 *   crashed page's window nobody is asked, and a hung page's only once it answers.
 * - A push reaches the document that is there at that moment. One that is crashed, closed or not begun hears nothing.
 * - Values cross the bridge as JSON. Errors cross it as their message.
 * - Pages show nothing and load nothing: `request` asks for what a test wants to see served. What the host's own answer
 *   throws is thrown there, so that a test sees it; a real page would see a failed connection.
 */
import type {
  Display,
  GoneReason,
  MenuItem,
  Rectangle,
  Shell,
  ShellWindow,
  StartOutcome,
  WindowOptions,
} from '#desktop/shell.ts'
import { createFakeBridge } from './bridge.ts'
import { type Act, createActs, createSleepingClock, type SleepingClock } from './clock.ts'
import { type AskedDialog, createFakeDialogs, type DialogAnswer } from './dialogs.ts'
import { createFakeLife, type Ending } from './life.ts'
import { createFakeMenus, type TrayLook } from './menus.ts'
import { createFakeNetwork } from './network.ts'
import { createFakeNotices, createFakeShortcuts, type ShownNotice } from './notices.ts'
import type { FakePage } from './page.ts'
import {
  createFakeClipboard,
  createFakeDisplays,
  createFakeOutside,
  createFakePower,
  createFakeSecrets,
  oneDisplay,
  type Opened,
} from './system.ts'
import { createFakeViews, type ShownView } from './views.ts'
import { createFakeWindows, type WindowLook } from './windows.ts'

export type { AskedDialog, DialogAnswer } from './dialogs.ts'
export type { FakeFrame } from './frames.ts'
export type { Arrived, RequestOptions } from './network.ts'
export type { ShownNotice } from './notices.ts'
export type { FakePage } from './page.ts'

/** What a system may not offer; the shell then answers 'unsupported'. */
export type Lack =
  | 'tray'
  | 'shortcuts'
  | 'notifications'
  | 'badge'
  | 'hide'
  | 'battery'
  | 'suspension'
  | 'dark'
  | 'assistiveTech'
  | 'links'
  | 'views'

export interface FakeShellOptions {
  /** Where services keep their files; give a temporary folder when they write any. */
  dataFolder?: string
  /** Milliseconds since the epoch at which the clock stands. */
  now?: number
  lacks?: Lack[]
  languages?: string[]
  displays?: Display[]
  /** False: the test calls `app.start()` itself. */
  ready?: boolean
  /** What `app.start()` answers. */
  start?: StartOutcome
  /** What `app.claimSingleInstance()` answers. */
  instance?: 'granted' | 'refused'
  /** What the code of every page does at the start of its document. */
  script?(page: FakePage): void
}

export interface FakeShell extends Shell {
  readonly clock: SleepingClock
  /** Opens a window and waits until it has painted, for tests that just need one. */
  openWindow(options?: Partial<WindowOptions>): Promise<ShellWindow>
  pageOf(window: ShellWindow): FakePage
  /** A page wants to record, sound alone if it isn't said. Answers whether it may. */
  records(window: ShellWindow, wish?: { audio: boolean; video: boolean }): boolean
  readonly person: Person
  readonly computer: Computer
  readonly seen: Seen
}

export interface Person {
  /**
   * Plans the answers to the next dialogs, in order: a button by its text, a path, or null to close it. Without a plan
   * a dialog stays open until `seen.dialogs` gets an answer.
   */
  willAnswer(...answers: DialogAnswer[]): void
  closes: Act<[window: ShellWindow]>
  /** Turns to a window, or to another program. */
  focuses: Act<[window: ShellWindow | null]>
  moves: Act<[window: ShellWindow, bounds: Partial<Rectangle>]>
  minimizes: Act<[window: ShellWindow]>
  maximizes: Act<[window: ShellWindow]>
  restores: Act<[window: ShellWindow]>
  /** Chooses an item of the application menu, by id or label. */
  choosesInMenu: Act<[item: string]>
  /** Chooses an item of the menu that the host opened over a page. */
  choosesInPopup: Act<[item: string]>
  clicksTray: Act
  choosesInTray: Act<[item: string]>
  /** Presses a global shortcut, written as the host registered it. */
  presses: Act<[accelerator: string]>
  /** Starts the application once more. */
  startsAgain: Act<[start?: { arguments?: string[]; folder?: string }]>
  opensLink: Act<[url: string]>
  /** Clicks the application's icon in the dock. */
  activates: Act
  quits: Act
  copies(text: string): void
}

export interface Computer {
  sleeps: Act<[ms: number]>
  setsDark: Act<[on: boolean]>
  setsAssistiveTech: Act<[on: boolean]>
  runsOnBattery: Act<[on: boolean]>
  hasDisplays: Act<[displays: Display[]]>
  /** The keyring opens, goes away, or lost what was in it. */
  keyring(state: 'open' | 'away' | 'emptied'): void
  /** Another program holds a global shortcut. */
  takesShortcut(accelerator: string): void
  /** Opening anything outside fails with this text; null: works again. */
  failsToOpen(error: string | null): void
  losesBrowser: Act<[reason?: GoneReason]>
  losesHelper: Act<[loss: { name: string; reason: string; exitCode: number | null }]>
}

export interface Seen {
  look(window: ShellWindow): WindowLook
  /** What the icons of all windows show. */
  readonly progress: number | null
  readonly dialogs: readonly AskedDialog[]
  readonly notices: readonly ShownNotice[]
  readonly badge: number
  readonly menu: readonly MenuItem[]
  /** The menu that is open over a window. */
  readonly popup: { window: ShellWindow; items: MenuItem[] } | null
  readonly tray: TrayLook | null
  readonly shortcuts: readonly string[]
  /** What the person types waits for a window. */
  readonly keepsTyped: boolean
  readonly clipboard: string
  /** What was handed to other programs, in order. */
  readonly opened: readonly Opened[]
  /** Why the computer is kept awake now. */
  readonly awakeFor: readonly string[]
  readonly views: readonly ShownView[]
  readonly clearedPartitions: readonly string[]
  /** How often the microphone was taken from all pages. */
  readonly recordingsEnded: number
  /** How the process ended; null while it runs. */
  readonly ending: Ending | null
}

export function createFakeShell(options: FakeShellOptions = {}): FakeShell {
  const clock = createSleepingClock(options.now)
  const act = createActs(clock)
  const bridge = createFakeBridge()
  const { scheme, network, ...net } = createFakeNetwork()
  const unsupported = (what: Lack) => (options.lacks?.includes(what) ? 'unsupported' : null)
  let ids = 0
  let mayRecord: Parameters<Shell['permissions']['judgeRecording']>[0] = () => false
  let recordingsEnded = 0

  const life = createFakeLife({
    dataFolder: options.dataFolder ?? '/nowhere/ridavuz',
    languages: options.languages ?? ['en-US'],
    instance: options.instance ?? 'granted',
    start: options.start ?? { kind: 'ready' },
    ready: options.ready ?? true,
    unsupported,
    closeAll: () => windows.closeAll(),
  })
  const windows = createFakeWindows({
    clock,
    bridge,
    network: { scheme, network, ...net },
    script: options.script,
    uniqueId: (kind) => `${kind}-${++ids}`,
    ready: () => life.host.ready,
    unsupported,
    allClosed: life.allClosed,
  })
  const menus = createFakeMenus({ focused: () => windows.host.focused, quit: life.host.quit, unsupported })
  const dialogs = createFakeDialogs(() => life.host.ready)
  const notices = createFakeNotices(unsupported)
  const shortcuts = createFakeShortcuts(unsupported)
  const displays = createFakeDisplays(options.displays ?? [oneDisplay])
  const power = createFakePower(unsupported)
  const outside = createFakeOutside()
  const clipboard = createFakeClipboard()
  const secrets = createFakeSecrets()
  const views = createFakeViews(unsupported)

  return {
    app: life.host,
    windows: windows.host,
    scheme,
    bridge: bridge.host,
    network,
    permissions: {
      judgeRecording(rule) {
        mayRecord = rule
      },
      endRecording: async () => void recordingsEnded++,
    },
    dialogs: dialogs.host,
    menus: menus.menus,
    tray: menus.tray,
    notifications: notices.host,
    shortcuts: shortcuts.host,
    clipboard: clipboard.host,
    power: power.host,
    displays: displays.host,
    outside: outside.host,
    secrets: secrets.host,
    views: views.host,

    clock,
    async openWindow(given = {}) {
      const window = await windows.host.open({
        url: 'app://ridavuz/index.html',
        title: 'Ridavuz',
        bounds: { x: 80, y: 40, width: 1280, height: 820 },
        background: '#ffffff',
        ...given,
      })
      await clock.advance(100)
      return window
    },
    pageOf: windows.pageOf,
    records: (window, wish = { audio: true, video: false }) => mayRecord(window.page, wish),
    person: {
      willAnswer: dialogs.plan,
      closes: act((window) => void windows.pressClose(window)),
      focuses: act(windows.focus),
      moves: act((window, bounds) => windows.change(window, { bounds: { ...window.normalBounds, ...bounds } })),
      minimizes: act((window) => windows.change(window, { minimized: true })),
      maximizes: act((window) => windows.change(window, { maximized: true })),
      restores: act((window) => window.restore()),
      choosesInMenu: act(menus.chooseInApplication),
      choosesInPopup: act(menus.chooseInPopup),
      clicksTray: act(menus.clickTray),
      choosesInTray: act(menus.chooseInTray),
      presses: act((keys) => shortcuts.registered.get(keys)?.()),
      startsAgain: act(({ arguments: given = [], folder = '/' } = {}) =>
        life.secondInstance({ arguments: given, folder }),
      ),
      opensLink: act(life.openUrl),
      activates: act(life.activate),
      quits: act(life.host.quit),
      copies: clipboard.write,
    },
    computer: {
      sleeps: act((ms) => {
        clock.sleep(ms)
        life.wake({ asleepMs: ms })
      }),
      setsDark: act(life.setDark),
      setsAssistiveTech: act(life.setAssistiveTech),
      runsOnBattery: act(power.setBattery),
      hasDisplays: act(displays.set),
      keyring: secrets.set,
      takesShortcut: (keys) => void shortcuts.taken.add(keys),
      failsToOpen: outside.fail,
      losesBrowser: act((reason = 'crashed') => life.die(reason)),
      losesHelper: act(life.helperLost),
    },
    seen: {
      look: windows.lookOf,
      get progress() {
        return windows.progress()
      },
      dialogs: dialogs.asked,
      notices: notices.shown,
      get badge() {
        return notices.badge()
      },
      get menu() {
        return menus.application()
      },
      get popup() {
        return menus.layer()
      },
      get tray() {
        return menus.icon()
      },
      get shortcuts() {
        return [...shortcuts.registered.keys()]
      },
      get keepsTyped() {
        return shortcuts.keepsTyped()
      },
      get clipboard() {
        return clipboard.read()
      },
      opened: outside.opened,
      get awakeFor() {
        return power.awakeFor()
      },
      views: views.open,
      clearedPartitions: views.cleared,
      get recordingsEnded() {
        return recordingsEnded
      },
      get ending() {
        return life.ended()
      },
    },
  }
}
