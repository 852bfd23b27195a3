/** The life of the application: its one place in the data folder, its start, and its end. */
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { createRefusable, createSignal, type Listen, type Off, type Refusable } from '#core/signal.ts'
import type { AppLife, GoneReason, Relaunch, StartOutcome, StartSwitches } from '#desktop/shell.ts'
import { type Claim, claimSingleInstance } from '#desktop/system/singleInstance.ts'
import type { ScreenReader } from '#desktop/system/screenReader.ts'
import { watchForWake } from '#desktop/system/wake.ts'
import { pageOrigin } from './addresses.ts'
import type { Browser } from './browser/browser.ts'
import type { HelperLoss } from './browser/failures.ts'
import { crashDumpFolder } from './browser/flags.ts'
import { startAfter, tryOut } from './relaunch.ts'
import { createSystemDark } from './systemDark.ts'

export interface LifeNeeds {
  dataFolder: string
  profileFolder: string
  version: string
  /** Asked once, and not before they are wanted: the system is slow to tell. */
  languages(): readonly string[]
  /** How the application is started: the program and its first words. */
  command: readonly string[]
  /** What the person gave this start: the words after the program's name. */
  arguments: readonly string[]
  clock: Clock
  screenReader: ScreenReader
  startBrowser(
    switches: StartSwitches,
    ended: AbortSignal,
  ): Promise<Browser | Extract<StartOutcome, { kind: 'failed' }>>
  /** Ends what runs beside the browser of the application. */
  endOthers(): Promise<unknown>
  registerLinks: AppLife['registerLinks']
  onAllWindowsClosed: Listen
  /** Ends this process. */
  end(code: number): void
}

export interface Life {
  readonly app: AppLife
  /** A page says what the system prefers. */
  sawDark(dark: boolean): void
}

type SecondStart = { arguments: string[]; folder: string }

export function createLife(needs: LifeNeeds): Life {
  const dark = createSystemDark(needs.profileFolder)
  const gone = createSignal<[GoneReason]>()
  const helperLost = createSignal<[HelperLoss]>()
  const quitRequest = createSignal<[Refusable]>()
  const willQuit = createSignal()
  const secondInstance = createSignal<[SecondStart]>()
  /** Those that came between the claim and the first listener. */
  const unheard: SecondStart[] = []
  const wake = createSignal<[{ asleepMs: number }]>()
  // Takes a listener, calls it at no time, and gives back an off that does nothing.
  const never = () => () => {}
  const { screenReader } = needs
  const stopWatching = watchForWake(needs.clock, wake.tell)
  let leaveScreenReader: Off | null = null
  const ended = new AbortController()
  let browser: Browser | null = null
  // Held as a promise, so that calls of `start` during or after a start share its outcome, a
  // failed one too. Only the loss of the browser sets it back to null.
  let starting: Promise<StartOutcome> | null = null
  let ending: Promise<void> | null = null
  let claim: Claim | null = null
  let languages: readonly string[] | null = null
  let next: Relaunch | null = null

  async function start(switches: StartSwitches): Promise<StartOutcome> {
    leaveScreenReader ??= screenReader.watch()
    const outcome = await needs.startBrowser(switches, ended.signal)
    if ('kind' in outcome) return outcome
    browser = outcome
    browser.onHelperLost(helperLost.tell)
    // Both are cleared before anyone is told, so that a listener of `onGone` can call `start`
    // again and get a new browser. During an exit nobody is told.
    browser.onGone((why) => {
      browser = null
      starting = null
      if (!ending) gone.tell(why)
    })
    return { kind: 'ready', ...(browser.debugAddress ? { debugAddress: browser.debugAddress } : {}) }
  }

  async function exit(code: number) {
    willQuit.tell()
    ended.abort()
    // A start still under way is waited for, so that a browser it brings is in `browser` and gets
    // ended below. The await gives way once even without a start, so `ending` is set before the
    // browser is ended and `onGone` stays silent.
    await starting?.catch(() => {})
    await Promise.all([browser?.end(), needs.endOthers()])
    stopWatching()
    leaveScreenReader?.()
    if (claim?.kind === 'granted') claim.release()
    if (next) {
      // What was left out falls back to this start. With the command `node main.js`, the arguments
      // `--new` alone give `node main.js --new`; together with the executable `/opt/next` they
      // give `/opt/next --new`.
      const { executable, arguments: given = needs.arguments, wayBack } = next
      const command = [...(executable ? [executable] : needs.command), ...given]
      const { pid } = process
      // A way back counts only together with an executable. This process still runs here, hence
      // its `pid`; it ends after this.
      if (executable && wayBack) tryOut({ how: 'start', pid, command, wayBack, dataFolder: needs.dataFolder })
      else startAfter(pid, command)
    }
    needs.end(code)
  }

  const app: AppLife = {
    dataFolder: needs.dataFolder,
    get versions() {
      // `Name/1.2.3` gives `1.2.3`. Without a slash `indexOf` is -1, so the slice begins at 0 and
      // keeps all; without a browser the version is empty.
      const web = browser?.version ?? ''
      return { shell: needs.version, web: web.slice(web.indexOf('/') + 1), script: process.versions.node }
    },
    get languages() {
      languages ??= needs.languages()
      return languages
    },
    get dark() {
      return dark.now() ?? 'unsupported'
    },
    onDarkChange: dark.onChange,
    get assistiveTech() {
      return screenReader.now() ?? 'unsupported'
    },
    onAssistiveTechChange: screenReader.onChange,
    crashDumps: crashDumpFolder(needs.profileFolder),
    pageStorage: { folder: join(needs.profileFolder, 'Default', 'Local Storage', 'leveldb'), origin: pageOrigin },
    async claimSingleInstance() {
      claim = await claimSingleInstance({
        folder: needs.dataFolder,
        start: { arguments: [...needs.arguments], folder: process.cwd() },
        heard: (start) => (secondInstance.listeners ? secondInstance.tell(start) : void unheard.push(start)),
        clock: needs.clock,
      })
      return claim.kind
    },
    onSecondInstance(listener) {
      // The return below adds the listener first; the microtask then tells it what was kept.
      // `splice` empties the list, so a later listener doesn't hear the same starts again.
      queueMicrotask(() => {
        for (const start of unheard.splice(0)) secondInstance.tell(start)
      })
      return secondInstance.on(listener)
    },
    onOpenUrl: never,
    registerLinks: needs.registerLinks,
    start: (switches = {}) => (starting ??= start(switches)),
    get ready() {
      return browser !== null
    },
    onGone: gone.on,
    onHelperLost: helperLost.on,
    onWake: wake.on,
    onActivate: never,
    onAllWindowsClosed: needs.onAllWindowsClosed,
    onQuitRequest: quitRequest.on,
    onWillQuit: willQuit.on,
    // Listeners have to refuse while they are being told, as the answer is read right after. A
    // quit during an exit does nothing.
    quit() {
      if (ending) return
      const request = createRefusable()
      quitRequest.tell(request)
      if (!request.refused) void app.exit(0)
    },
    // The code of the first call counts; later calls get the same promise. Nobody is asked here,
    // unlike in `quit`.
    exit: (code) => (ending ??= exit(code)),
    // Only notes the wish for `exit` to carry out. Later options replace earlier ones name by
    // name, and even a call without options brings a restart.
    relaunch(options = {}) {
      next = { ...next, ...options }
    },
  }
  return { app, sawDark: dark.saw }
}
