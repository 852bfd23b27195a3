/**
 * The order in which the host begins. What must not wait for the browser comes first, above all the Engine: it starts
 * while everything else does. A service joins at its place, after those that it relies on.
 */
import { serveAppProtocol } from '#main/web/appProtocol.ts'
import { comeForward } from '#main/windows/forward.ts'
import { createComingBack } from './comingBack.ts'
import { openFirstRoad } from './firstRoad.ts'
import type { Host } from './host.ts'
import { watchLastWindow } from './lastWindow.ts'
import { startSwitches } from './switches.ts'

export async function runStartup(host: Host) {
  const { shell, clock, services, diagnostics, quit, engines, state, windows, links } = host
  const { app } = shell

  // 1. Before there are windows -------------------------------------------------------------------------------------
  //    diagnostics
  quit.installQuitHandlers()
  //    usage reporting, as the Engines are told of it
  const lastWindows = windows.startFirstEngine(host.folder)

  const comingBack = createComingBack({
    shell,
    clock,
    links,
    quit,
    menuTargetWindow: links.deepLinkWindow,
    showAnyWindow,
    logError: diagnostics.logError,
  })
  comingBack.listen()
  watchLastWindow({
    shell,
    system: process.platform,
    isFloatingWindow: () => false,
    quit,
    updateTray: () => {},
  })
  app.onAssistiveTechChange(state.broadcastHostState)
  app.onGone((why) => {
    console.error(`[ridavuz] the browser is gone: ${why}`)
    void end(1)
  })

  const started = await app.start(startSwitches())
  if (started.kind === 'failed') {
    console.error(started.message)
    return end(1)
  }
  if (started.debugAddress) console.log(`Debugging: ${started.debugAddress}`)

  // 2. Services, before any page asks for one -------------------------------------------------------------------------
  services.initComputerUse().catch((error) => diagnostics.logError('computer use', error))
  //    what pages may load and ask of the system
  serveAppProtocol(shell, host.pageFolder)
  //    the handlers of all channels
  openFirstRoad(host)
  //    choices that the host keeps, shortcuts
  //    notifications
  //    tray
  //    application menu
  services.initUpdates(() => {})
  //    floating window
  //    the Vuzez across windows
  //    staying awake

  // 3. Windows ----------------------------------------------------------------------------------------------------------
  await windows.restoreWindows(lastWindows)
  comingBack.windowsRestored()
  links.flushDeepLinks()

  /** Brings back the first window, hidden or not; opens one when there is none. */
  async function showAnyWindow() {
    const [first] = windows.otherWindowContexts(null)
    if (first) await comeForward(first.window)
    else await windows.createAppWindow()
  }

  /** There is nobody left to ask. */
  async function end(code: number) {
    await Promise.allSettled(engines.allEngines().map((engine) => engine.stop()))
    await app.exit(code)
  }
}
