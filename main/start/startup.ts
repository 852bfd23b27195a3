/**
 * The order in which the host begins. What must not wait for the browser comes first, above all the Engine: it starts
 * while everything else does. A service joins at its place, after those that it relies on.
 */
import { createConsentNotice } from '#main/computerUse/notice.ts'
import { liveContexts } from '#main/windows/context.ts'
import type { Host } from './host.ts'
import { watchLastWindow } from './lastWindow.ts'
import { startSwitches } from './switches.ts'
import type { TellOfDisk } from './unwritable.ts'

export async function runStartup(host: Host, tellOfDisk: TellOfDisk = async () => {}) {
  const {
    shell,
    windowContexts,
    computerUse,
    diagnostics,
    quit,
    engines,
    state,
    windows,
    links,
    comingBack,
    tray,
    menu,
  } = host
  const { app } = shell

  // 1. Before there are windows -------------------------------------------------------------------------------------
  diagnostics.initDiagnostics(() => {
    menu.rebuildApplicationMenu()
    tray.updateTray()
  })
  quit.installQuitHandlers()
  const lastWindows = windows.startFirstEngine(host.folder)
  try {
    if (host.folder !== null) host.history.recordRecentFolder(host.folder)
  } catch (error) {
    // It opens all the same.
    diagnostics.logError('recent folders', error)
  }

  comingBack.listen()
  watchLastWindow({ ...host, ...host.floating, system: process.platform })
  app.onAssistiveTechChange(state.broadcastHostState)
  app.onGone((why) => {
    console.error(`[ridavuz] the browser is gone: ${why}`)
    void end(1)
  })

  const started = await app.start(startSwitches())
  if (started.kind === 'failed') {
    console.error(started.message)
    await tellOfDisk(started)
    return end(1)
  }
  if (started.debugAddress) console.log(`Debugging: ${started.debugAddress}`)

  // 2. Services, before any page asks for one -------------------------------------------------------------------------
  computerUse.onComputerUseChange(createConsentNotice({ ...host, ...diagnostics }))
  computerUse.onComputerUseChange((now) => {
    tray.setTrayComputerUse(now, {
      control: computerUse.controlComputerUse,
      openSettings: host.showing.openThisComputerSettings,
    })
    for (const { window } of liveContexts(windowContexts)) window.page.push('vl:computer-use-changed', now)
  })
  computerUse.initComputerUse().catch((error) => diagnostics.logError('computer use', error))
  host.web.hardenDefaultPartition()
  host.web.serveAppProtocol()
  host.bridge.registerMainIpc(host.handlers)
  host.prefs.initShortcuts(menu.rebuildApplicationMenu)
  host.notices.initNotifications()
  tray.initTray({ open: host.showing.showAnyWindow, quit: quit.quitWithConfirmation })
  menu.rebuildApplicationMenu()
  host.updates.initUpdates(menu.rebuildApplicationMenu)
  host.floating.initFloatingWindow(menu.rebuildApplicationMenu)
  host.board.initVuzezBoard()
  host.keepAwake.initKeepAwake()

  // 3. Windows ----------------------------------------------------------------------------------------------------------
  try {
    await windows.restoreWindows(lastWindows)
  } catch {
    // Without any window there is nothing that a person could use, or close.
    return end(1)
  }
  comingBack.windowsRestored()
  links.flushDeepLinks()
  engines.takeOverLeftEngines().catch((error) => diagnostics.logError('engines left', error))

  /** There is nobody left to ask. */
  async function end(code: number) {
    await Promise.allSettled(engines.allEngines().map((engine) => engine.stop()))
    await app.exit(code)
  }
}
