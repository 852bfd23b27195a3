/**
 * Makes the services of the host and gives each one what it needs. Nothing happens here yet; `startup.ts` has the order
 * in which they begin. Who needs a service that is made further down asks for it in a function.
 */
import type { Handlers } from '#core/channels/types.ts'
import { randomUUID } from 'node:crypto'
import { release } from 'node:os'
import { join } from 'node:path'
import type { Shell } from '#desktop/shell.ts'
import { type Account, createAccount } from '#main/account/account.ts'
import { createKeepAwake } from '#main/awake/awake.ts'
import { createVuzezBoard } from '#main/board/board.ts'
import { createPageBridge, type PageBridge } from '#main/bridge/bridge.ts'
import { type BrowserService, createBrowser } from '#main/browser/browser.ts'
import { type BrowserPrefsService, createBrowserPrefs } from '#main/browserPrefs/browserPrefs.ts'
import { createBrowserTools } from '#main/browserTools/browserTools.ts'
import { type ConnectorServices, createConnectorServices } from '#main/connectors/connectors.ts'
import { type ChromeTarget, createChromeTarget } from '#main/chromeTarget/chromeTarget.ts'
import { type ComputerUse, createComputerUse } from '#main/computerUse/computerUse.ts'
import type { OwnConsole } from '#main/diagnostics/console.ts'
import { createDisplays } from '#main/display/display.ts'
import { createDiagnostics, type Diagnostics } from '#main/diagnostics/diagnostics.ts'
import { createEngineRegistry, type EngineRegistry } from '#main/engine/engine.ts'
import type { EngineNeeds, EngineServices } from '#main/engine/needs.ts'
import { createFloating, type Floating } from '#main/floating/floating.ts'
import { createGitService, type GitService } from '#main/git/git.ts'
import { createDeepLinks, type DeepLinks } from '#main/links/links.ts'
import { createPageActions } from '#main/menu/actions.ts'
import { createApplicationMenu } from '#main/menu/menu.ts'
import { createNotices } from '#main/notices/notices.ts'
import { createOpenIn } from '#main/openIn/openIn.ts'
import { createMarketplaces } from '#main/plugins/marketplaces.ts'
import { createPluginUis } from '#main/plugins/plugins.ts'
import { createPorts } from '#main/ports/ports.ts'
import { createPrefs, type Prefs } from '#main/prefs/prefs.ts'
import { createQuit, type OwnProcess, type Quit } from '#main/quit/quit.ts'
import { createTools } from '#main/run/tool.ts'
import { createTextSearch } from '#main/search/search.ts'
import type { Redaction } from '#main/secrets/redaction.ts'
import { createSimulators } from '#main/simulators/simulators.ts'
import { createHostStates, type HostStates } from '#main/state/state.ts'
import { createTerminals, type Terminals } from '#main/terminals/terminals.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { createAppPrefs } from '#main/tray/appPrefs.ts'
import { createTray, type Tray } from '#main/tray/tray.ts'
import { createWeb } from '#main/web/web.ts'
import { createUpdates, type Updates } from '#main/updates/updates.ts'
import type { WindowContext, WindowContexts } from '#main/windows/context.ts'
import { createVoice } from '#main/voice/voice.ts'
import { createFolders, ridavuzHome } from '#main/windows/folders.ts'
import { createSoul } from '#main/windows/soul.ts'
import { type AppWindows, createAppWindows } from '#main/windows/windows.ts'
import { createComingBack } from './comingBack.ts'
import { joinHandlers } from './handlers.ts'
import { laterHandlers } from './hostServices.ts'
import { folderToOpen, type ThisBuild } from './settings.ts'
import { createShowing } from './showing.ts'

/** What stands before any service: the shell, the system, and what this start was given. */
export interface Ground extends Omit<EngineNeeds, 'services'> {
  shell: Shell
  process: OwnProcess
  console: OwnConsole
  build: ThisBuild
  texts: HostTexts
  secrets: Redaction
  /** The person's home folder. */
  home: string
  /** The folder with the pages' files. */
  pageFolder: string
  /** The folder that this start was told to open. */
  folder: string | null
}

/**
 * Taken from what `createHost` returns, so a service added to that object is part of this type
 * without a second declaration.
 */
export type Host = ReturnType<typeof createHost>

/**
 * The order of the constants matters. A service handed over as a value has to be made above its
 * user. One made further down is reached through a function, and that function may run only after
 * its constant is set: calling it while this body still runs would throw a ReferenceError.
 */
export function createHost(ground: Ground) {
  const { shell, clock, fetch, environment, userData, home, build, texts } = ground
  // One Map for all who get it, and for the caller too. It has to stay the same object: a copy for
  // one service would no longer show it the windows that the others see.
  const windowContexts: WindowContexts = new Map()
  // `process` is Node's global here. The one in `ground` isn't taken out above, so services get
  // that through `...ground` instead.
  const system = process.platform
  const appPrefs = createAppPrefs(ground)
  // Made early because nearly everything below takes `logError` or the whole service as a value.
  // In return, what it asks of quit, engines, updates, prefs, account and state waits in
  // functions.
  const diagnostics: Diagnostics = createDiagnostics({
    ...ground,
    windowContexts,
    system: { platform: system, release: release(), architecture: process.arch },
    quit: () => quit,
    services: {
      isReplay: () => engines.REPLAY_MODE,
      describeUpdates: () => updates.describeUpdates(),
      usageReportingOn: () => prefs.usageReportingOn(),
      isSignedIn: () => account.accountView(null).signedIn,
      broadcastHostState: () => state.broadcastHostState(),
    },
  })
  // Handed around without its object, like many functions below, so it mustn't rely on `this`.
  const { logError } = diagnostics
  const computerUse: ComputerUse = createComputerUse({
    ...ground,
    system,
    logError,
  })
  // Comes after `computerUse`, whose stop function is passed as a value. Engines, account,
  // terminals and tray are made later and are looked up at the moment of the call.
  const quit: Quit = createQuit({
    ...ground,
    uuid: randomUUID,
    windowContexts,
    engines: () => engines,
    services: {
      ...diagnostics,
      abandonSignIn: () => account.abandonSignIn(),
      stopComputerUse: computerUse.stopComputerUse,
      stopAllTerminals: () => terminals.stopAllTerminals(),
      // No window is named here, whereas `runsInTerminal` further down asks about a single one.
      programsInTerminals: () => terminals.runningPrograms(null),
      destroyTray: () => tray.destroyTray(),
    },
  })
  const updates: Updates = createUpdates({
    ...ground,
    quit,
    broadcastHostState: () => state.broadcastHostState(),
    noteProblem: diagnostics.noteProblem,
    logError,
  })

  // Browser and browser tools get this same instance, so both work from one set of preferences.
  const browserPrefs: BrowserPrefsService = createBrowserPrefs({ shell, userData, windowContexts })
  const browser: BrowserService = createBrowser({
    shell,
    clock,
    uuid: randomUUID,
    prefs: browserPrefs,
    logError,
  })
  const browserTools = createBrowserTools({
    ...ground,
    windowContexts,
    browser,
    prefs: browserPrefs,
    // A function, since the engines don't exist yet. Services below the registry get the plain
    // value `replay`.
    replay: () => engines.REPLAY_MODE,
    logError,
  })

  // The `services` that `Ground` leaves out of the engine's needs. Engines and connectors share
  // this one object. On equal names the later spread wins, so diagnostics goes before computer
  // use, and that before the browser tools. The environment is a list of functions because prefs
  // and connectors are made further down.
  const engineServices: EngineServices = {
    ...browserTools,
    ...computerUse,
    ...diagnostics,
    engineEnvironment: [
      () => prefs.telemetryEnv(),
      () => connectors.connectorTokenEnv(),
      computerUse.computerUseEngineEnv,
    ],
  }
  // Placed ahead of account, prefs, state and windows, because these or the services between them
  // take the registry or its replay mode as a value. The way back, from the engines to those
  // services, goes through functions.
  const engines: EngineRegistry<WindowContext> = createEngineRegistry<WindowContext>({
    ...ground,
    services: engineServices,
    // Each call gives a fresh iterator over the windows of that moment. A single iterator handed
    // over once would be used up after one pass.
    windows: () => windowContexts.values(),
    isQuitting: quit.isQuitting,
    // `windows` in the body is the constant made further down, not the property of that name just
    // above.
    switchWindowFolder: (window, folder) => windows.switchWindowFolder(window, folder),
    broadcastHostState: () => state.broadcastHostState(),
    // One half of a loop with the tray: the engines ask it about automations, and it tells them
    // through `scheduleChanged` when the schedule changes.
    runsByItself: () => tray.hasActiveAutomations(),
    setAccountRefreshScope: (scope) => account.setAccountRefreshScope(scope),
    releaseChromeTarget: (engine) => chromeTarget.releaseChromeTarget(engine),
  })
  // Read once, so whoever gets `replay` from here on keeps this value for the whole run.
  const replay = engines.REPLAY_MODE
  const account: Account = createAccount({
    ...ground,
    replay,
    services: diagnostics,
    broadcastHostState: () => state.broadcastHostState(),
  })
  const prefs: Prefs = createPrefs({
    ...ground,
    system,
    windowContexts,
    account,
    engines: () => engines,
    // The bridge is made much later; the rest parameter passes on whatever arguments come,
    // unchanged.
    forwardRequest: (...request) => bridge.forwardRequest(...request),
  })
  // Folders, windows, git, terminals and links, among others, work with this one history, which is
  // why prefs has to stand above them.
  const { history } = prefs
  // Prefs is spread after `ground` and wins on equal names. The engines need the connectors' token
  // environment and the connectors restart engines; the function in `engineServices` is what lets
  // the two refer to each other.
  const connectors: ConnectorServices = createConnectorServices({
    ...ground,
    ...prefs,
    system,
    uuid: randomUUID,
    services: engineServices,
    restartEnginesToApply: engines.restartEnginesToApply,
    logError,
  })
  const marketplaces = createMarketplaces({ ...ground, logError })
  const plugins = createPluginUis({ ...ground, engines, account, services: diagnostics })
  const web = createWeb({ ...ground, plugins })
  // Windows, menu and floating windows load from this one entry address, and bridge, floating and
  // voice check addresses with this one test, so both sides agree on what belongs to the
  // application.
  const { appEntryUrl, isAppUrl } = web

  // An inventory with the paths `/a` and `/b` gives `['/a', '/b']`. When git answers null, the
  // optional chain skips the mapping and the result is an empty list, so callers needn't handle
  // null. A rejected read passes on to the caller.
  const worktreesOf = async (window: WindowContext) =>
    (await git.readWorktreeInventory(window, null))?.worktrees.map(({ path }) => path) ?? []
  const folders = createFolders({
    shell,
    environment,
    home,
    history,
    replay,
    // Windows takes `folders` as a value, so this direction of the circle has to wait in a
    // function.
    switchWindowFolder: (window, folder) => windows.switchWindowFolder(window, folder),
    worktreesOf,
  })
  // Needs engines, account and folders as values and is itself one for windows and the bridge,
  // which fixes its place between them.
  const state: HostStates = createHostStates({
    shell,
    clock,
    userData,
    environment,
    uuid: randomUUID,
    windowContexts,
    engines,
    account,
    folders,
    services: {
      ...{ ...updates, ...diagnostics, ...plugins },
      hasCompanion: () => chromeTarget.hasCompanion(),
    },
  })
  // Takes folders, quit and state as values, so it follows all three. Services above that switch a
  // window's folder reach it through functions.
  const windows: AppWindows = createAppWindows({
    shell,
    clock,
    userData,
    appEntryUrl,
    texts,
    windowContexts,
    engines,
    folders,
    history,
    quit,
    state,
    services: {
      ...computerUse,
      ...diagnostics,
      ...plugins,
      ...browser,
      ...browserTools,
      closeOtherFolderTerminals: (window) => terminals.closeOtherFolderTerminals(window),
      // Turns the list of programs into a yes or no: an empty list means that nothing runs in this
      // window's terminals.
      runsInTerminal: (window) => terminals.runningPrograms(window).length > 0,
    },
  })
  const keepAwake = createKeepAwake({ ...ground, engines })
  // Git and text search share these tools.
  const tools = createTools(ground)
  // Gets the recent folders from `folders`, which in turn asks git for worktrees through
  // `worktreesOf`. That works because neither is called while the services are being made.
  const git: GitService = createGitService({
    ...ground,
    tools,
    engines,
    history,
    recentFoldersFor: folders.recentFoldersFor,
    ghAccountLookup: appPrefs.ghAccountLookup,
    logError,
  })
  const terminals: Terminals = createTerminals({
    ...ground,
    system,
    uuid: randomUUID,
    replay,
    history,
    worktreesOf,
    logError,
  })
  const ports = createPorts({ ...ground, system, terminals })
  const openIn = createOpenIn({
    ...ground,
    system,
    history,
    readWorktreeInventory: git.readWorktreeInventory,
    scratchFolder: folders.scratchFolder,
  })
  const search = createTextSearch({ clock, tools })
  const simulators = createSimulators({ clock, environment, home, system })
  // Has to stand before chrome target, displays and voice, which take its `fence` as a value.
  const bridge: PageBridge = createPageBridge({
    shell,
    clock,
    fetch,
    uuid: randomUUID,
    windowContexts,
    isAppUrl,
    texts,
    engines,
    account,
    state,
    services: {
      ...computerUse,
      ...updates,
      ...diagnostics,
      ...plugins,
      ...web,
      ...keepAwake,
      ...openIn,
      ...search,
      ...simulators,
    },
  })
  const chromeTarget: ChromeTarget = createChromeTarget({
    ...ground,
    // A function only because this service asks for one; the answer is the value fixed above.
    replay: () => replay,
    fence: bridge.fence,
    canonicalFolder: history.canonicalFolder,
  })
  const displays = createDisplays({ clock, fetch, uuid: randomUUID, fence: bridge.fence, logError })
  const board = createVuzezBoard({ shell, clock, windowContexts, engines, account, state, logError })
  const notices = createNotices({ ...ground, system, windowContexts, board, logError })
  // Voice takes its `vuzezName`, the tray its `isFloatingWindow` and the menu the whole service,
  // so it precedes all three.
  const floating: Floating = createFloating({
    ...ground,
    uuid: randomUUID,
    system,
    appEntryUrl,
    isAppUrl,
    windowContexts,
    services: diagnostics,
  })
  const voice = createVoice({
    ...ground,
    ...prefs,
    isAppUrl,
    fence: bridge.fence,
    accountIncarnation: state.accountIncarnation,
    vuzezName: floating.vuzezName,
  })
  const soul = createSoul({ shell, clock, fetch, replay, osselsFolder: join(ridavuzHome(environment, home), 'ossels') })
  // `ownsScheme` needs all three conditions: a packaged win32 build named `Ridavuz` gives true,
  // while the same build with `QA` in its name, a darwin build or an unpackaged one gives false.
  const links: DeepLinks = createDeepLinks({
    shell,
    windowContexts,
    texts,
    history,
    windows,
    logError,
    ownsScheme: build.packaged && build.platform !== 'darwin' && !build.name.includes('QA'),
  })

  // Tray and menu get the same function, so an action does the same from either place.
  const runAction = createPageActions({ clock, windows })
  // Quit and engines refer to the tray from far above, so it exists only for calls that come after
  // this line.
  const tray: Tray = createTray({
    shell,
    system,
    environment,
    windowContexts,
    texts,
    appPrefs,
    isFloatingWindow: floating.isFloatingWindow,
    runAction,
    scheduleChanged: engines.updateHealthPauses,
    logError,
  })
  const menu = createApplicationMenu({
    shell,
    system,
    name: build.name,
    packaged: build.packaged,
    appEntryUrl,
    windowContexts,
    texts,
    runAction,
    windows,
    logError,
    services: {
      ...floating,
      menuAccelerator: prefs.menuAccelerator,
      chooseFolderForWindow: folders.chooseFolderForWindow,
      reloadWindow: quit.reloadWindow,
      copyDiagnosticsMenuItem: diagnostics.copyDiagnosticsMenuItem,
      updateMenuItem: updates.updateMenuItem,
    },
  })
  const showing = createShowing({ windows, whenPageLoaded: links.whenPageLoaded, updateTray: tray.updateTray })
  const comingBack = createComingBack({
    shell,
    clock,
    links,
    quit,
    // The call goes to the function imported from `settings.ts`, not to this property, so it
    // doesn't call itself. It adds the build, which the caller doesn't know.
    folderToOpen: (words) => folderToOpen(words, build),
    menuTargetWindow: menu.menuTargetWindow,
    showAnyWindow: showing.showAnyWindow,
    logError,
  })

  // Handlers are joined while this object is built, so a channel answered twice makes `createHost`
  // throw before any service begins. `satisfies` has the compiler check that the channels are
  // covered. Services such as git and terminals aren't returned; from outside they are reached
  // through their handlers.
  return {
    ...ground,
    windowContexts,
    diagnostics,
    history,
    account,
    plugins,
    web,
    computerUse,
    tray,
    menu,
    updates,
    prefs,
    keepAwake,
    notices,
    board,
    floating,
    quit,
    engines,
    folders,
    state,
    windows,
    bridge,
    links,
    showing,
    comingBack,
    /** Answers to pages, from the services that have them. */
    handlers: joinHandlers(
      laterHandlers,
      bridge.handlers,
      connectors.handlers,
      marketplaces.handlers,
      plugins.handlers,
      state.handlers,
      windows.handlers,
      folders.handlers,
      soul.handlers,
      texts.handlers,
      diagnostics.handlers,
      quit.handlers,
      tray.handlers,
      appPrefs.handlers,
      prefs.handlers,
      browserPrefs.handlers,
      browser.handlers,
      keepAwake.handlers,
      git.handlers,
      openIn.handlers,
      terminals.handlers,
      ports.handlers,
      simulators.handlers,
      displays.handlers,
      chromeTarget.handlers,
      notices.handlers,
      board.handlers,
      floating.handlers,
      voice.handlers,
    ) satisfies Handlers<WindowContext>,
  }
}
