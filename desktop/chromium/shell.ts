/**
 * The desktop shell over an installed browser of the Chromium family, which draws the windows and runs the pages.
 *
 *   browser/   its process: flags, start, helper extension, end       bridge/    messages between pages and host
 *   pipe/      the wire over which it is driven                       network/   every request of every page
 *   windows/   opening windows, where they stand, closing them        page/      the script that runs first in a page
 *   pages/     documents, frames, health, zoom, console               extension/ the few lines that run in the browser
 *   drawn/     dialogs and menus, drawn by the shell itself           services/  displays, notices, clipboard, power
 *   views/     foreign pages, in browsers of their own
 */
import { homedir, userInfo } from 'node:os'
import { join } from 'node:path'
import { type Clock, systemClock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import { zoneNow } from '#core/zone.ts'
import type { Page, Shell, ShellWindow } from '#desktop/shell.ts'
import { personsDisplay } from '#desktop/system/display.ts'
import { namedLanguages, preferredLanguages } from '#desktop/system/languages.ts'
import { createOutside } from '#desktop/system/outside.ts'
import { createScreenReader } from '#desktop/system/screenReader.ts'
import { createSecrets } from '#desktop/system/secrets.ts'
import { createGlobalShortcuts } from '#desktop/system/shortcuts.ts'
import { createBridge } from './bridge/bridge.ts'
import { createParked } from './bridge/parked.ts'
import { createDrawn } from './drawn/drawn.ts'
import { editMenu } from './editMenu.ts'
import { createFirstScript } from './firstScript.ts'
import type { Inside, ShellKey } from './inside.ts'
import { createLacks } from './lacks.ts'
import { createLife } from './life.ts'
import { createOwnFiles } from './network/ownFiles.ts'
import { createRecording } from './network/recording.ts'
import { createRequests } from './network/requests.ts'
import { registerLinks } from './links.ts'
import type { HeldPage } from './pages/page.ts'
import { createRunning } from './running.ts'
import { createServices } from './services/services.ts'
import { createViews } from './views/views.ts'
import { createOwnWindows } from './windows/own.ts'
import { createWindows } from './windows/windows.ts'
import { createZones } from './zones.ts'

export interface ChromiumShellOptions {
  dataFolder: string
  /** The browser's executable. */
  browser: string
  /** The text of the script that gives a page its host interface; it leaves `bridge` with `install(port)`. */
  bridgeScript: string
  /** The folder with what the shell gives its browser. */
  files: string
  name?: string
  version?: string
  /** How the application is started: the program and its first words. */
  command?: readonly string[]
  /** What the person gave this start, for the instance that runs already and for starting again. */
  arguments?: readonly string[]
  log?(line: string): void
  clock?: Clock
  /** Names the time zone in which the computer is now. */
  zone?(): string
  environment?: Readonly<Record<string, string | undefined>>
  /** Opens the browser to test tools: a port, 0 for any free one. */
  debugPort?: number | null
  /** Keeps drawing windows that others cover, for tests that look at several. */
  drawCovered?: boolean
  /** Ends this process. */
  end?(code: number): void
}

export function createChromiumShell(options: ChromiumShellOptions): Shell {
  const { dataFolder, files, clock = systemClock, environment = process.env, name = 'Ridavuz', version = '' } = options
  const command = options.command ?? [process.execPath, ...process.execArgv, process.argv[1]!]
  const log = options.log ?? (() => {})
  const profileFolder = join(dataFolder, 'browser')
  const pages = new Map<Page, HeldPage>()
  const shellKeys = createSignal<[window: ShellWindow, key: ShellKey]>()
  const missed = new Set<string>()

  function unsupported(what: string): 'unsupported' {
    if (!missed.has(what)) log(`desktop: this system has no ${what}`)
    missed.add(what)
    return 'unsupported'
  }

  /** One connection for all that the browser can't do itself. */
  let found: ReturnType<typeof personsDisplay> | null = null
  const display = () => (found ??= personsDisplay(environment))

  const parked = createParked(clock)
  const running = createRunning()
  const firstScript = createFirstScript({ files, bridgeScript: options.bridgeScript })
  const forWindows = { running: running.now, unsupported, clock, display, parked, firstScript }
  const { windows, onAllClosed, onPage } = createWindows(forWindows)
  const own = createOwnWindows(forWindows)
  const bridge = createBridge()
  const requests = createRequests({
    clock,
    parked,
    sights: { answer: (page, url) => views.sights.answer(page, url) },
    log,
    pages: () => pages.values(),
    ownFile: createOwnFiles(files),
    isOwn: own.holds,
  })

  const life = createLife({
    dataFolder,
    profileFolder,
    version,
    languages: () => preferredLanguages(environment),
    command,
    arguments: options.arguments ?? process.argv.slice(2),
    clock,
    screenReader: createScreenReader(environment),
    async registerLinks() {
      const registered = await registerLinks({ name, environment, clock, command })
      return registered === 'unsupported' ? unsupported('way to take links') : registered
    },
    endOthers: () => views.end(),
    onAllWindowsClosed: onAllClosed,
    end: options.end ?? ((code) => process.exit(code)),
    startBrowser: (switches, ended) =>
      running.start({
        browser: options.browser,
        system: process.platform,
        root: process.getuid?.() === 0,
        environment,
        languages: namedLanguages(environment),
        profileFolder,
        extensionFolder: join(files, 'extension'),
        switches,
        debugPort: options.debugPort ?? null,
        drawCovered: options.drawCovered ?? false,
        clock,
        log,
        ended,
        requests,
      }),
  })

  const zones = createZones({ clock, zone: options.zone ?? (() => zoneNow(process.env)) })
  onPage((held, window) => {
    pages.set(held.page, held)
    zones.add(held.session)
    const off = window.onFocus((focused) => focused && zones.look())
    held.session.onEnded(() => {
      off()
      pages.delete(held.page)
      views.sights.forget(held.page)
    })
    held.wire.onReady(() => views.sights.forget(held.page))
    bridge.join(held)
    held.onBareContextMenu((asked) => {
      const items = editMenu(asked)
      if (items) menus.popup(window, items, asked)
    })
    held.wire.onShell((what, values) => {
      const [value, url] = values
      if (what === 'view') views.sights.hear(held.page, values)
      else if (what === 'key') shellKeys.tell(window, value as ShellKey)
      // Of some changes of the focus the browser doesn't tell, but whoever is pressed has it.
      else if (what === 'press' && !window.focused) inside.extension('() => focusMoved()').catch(() => {})
      else if (what === 'dark') life.sawDark(value as boolean)
      else if (what === 'refused') requests.refused(held, value as 'navigation' | 'window', url as string)
    })
  })

  const inside: Inside = {
    clock,
    log,
    unsupported,
    atStart: running.atStart,
    extension: async (source, ...values) => running.now().extension.call(source, ...values),
    onExtension: running.onExtension,
    onShellKey: shellKeys.on,
    edit: async (page, command) => pages.get(page)?.edit(command),
    openOwn: own.open,
    apart(page) {
      const held = pages.get(page)
      if (held) return held.worlds
      return { call: async () => Promise.reject(new Error('The page is gone.')), onMessage: () => () => {} }
    },
  }

  const services = createServices(inside)
  const views = createViews({
    dataFolder,
    browser: options.browser,
    environment,
    root: process.getuid?.() === 0,
    languages: namedLanguages(environment),
    clock,
    log,
    clipboard: services.clipboard,
    app: life.app,
    opener: () => running.now().opener,
    userAgent: async () => (await running.now().root.send('Browser.getVersion')).userAgent,
    async sharpness() {
      const [page] = pages.keys()
      const found = await page?.call('() => devicePixelRatio').catch(() => 1)
      return typeof found === 'number' ? found : 1
    },
  })
  const { dialogs, menus } = createDrawn(inside, {
    system: process.platform,
    name,
    version,
    documents: files,
    home: homedir(),
    user: userInfo().username,
    languages: () => life.app.languages,
    dark: () => life.app.dark === true,
    displays: services.displays,
    quit: life.app.quit,
  })

  return {
    app: life.app,
    windows,
    scheme: requests.scheme,
    bridge: bridge.bridge,
    network: requests.network,
    permissions: createRecording({ bridge: bridge.bridge, policy: () => running.now().policy }),
    ...createLacks(unsupported),
    shortcuts: createGlobalShortcuts({ display, environment, clock, unsupported }),
    views: views.host,
    ...services,
    dialogs,
    menus,
    outside: createOutside({ environment, clock }),
    secrets: createSecrets({ clock, log }),
  }
}
