/**
 * The application's icon among the system's. It stands there while something goes on without a window (routines, the
 * agent at this computer), while the person wants it, and while the last window is hidden: it is the way back.
 */
import type { Handlers } from '#core/channels/types.ts'
import type { ComputerUseControl, ComputerUseState } from '#core/records/computerUse.ts'
import type { MenuItem, Shell, ShellWindow, TrayIcon } from '#desktop/shell.ts'
import { engineStoreId } from '#main/engine/records.ts'
import type { RunAction } from '#main/menu/actions.ts'
import type { Environment } from '#main/run/run.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'
import type { AppPrefsStore } from './appPrefs.ts'
import { trayPicture } from './picture.ts'

export interface TrayNeeds {
  shell: Pick<Shell, 'tray' | 'windows'>
  system: NodeJS.Platform
  /** The host's own environment, which says where Engines keep their work. */
  environment: Environment
  windowContexts: WindowContexts
  texts: Pick<HostTexts, 'hostTranslate'>
  appPrefs: Pick<AppPrefsStore, 'keepInTray' | 'onAppPrefsChange'>
  /**
   * Such windows don't count as in sight when the tray decides whether its icon may go.
   */
  isFloatingWindow(window: ShellWindow): boolean
  runAction: RunAction
  /** More or fewer things run by themselves. */
  scheduleChanged(): void
  logError(context: string, error: unknown): void
}

export interface TrayCallbacks {
  /** Brings a window back. */
  open(): unknown
  /** Asks, and ends the application. */
  quit(): unknown
  /** Left out, a window is given the command. */
  newSession?(): unknown
}

export interface ComputerUseControls {
  control(operation: ComputerUseControl): Promise<unknown>
  /**
   * Without it the menu has no entry for the settings.
   */
  openSettings?(): unknown
}

export type Tray = ReturnType<typeof createTray>

/**
 * Limits what one page may report and also the sum over all stores.
 */
const most = 1000
const separator: MenuItem = { kind: 'separator' }

/** Whether closing the last window only hides it. */
export const shouldHideToTray = (given: {
  platform: NodeJS.Platform
  /**
   * `true` counts as 1 and `false` as 0, here and in `otherWindows`. On Linux, 1 routine and no
   * other window hides; the same with 1 other window doesn't.
   */
  automations: number | boolean
  keepInTray: boolean
  otherWindows: number | boolean
}) =>
  Number(given.otherWindows) <= 0 && (given.platform === 'darwin' || Number(given.automations) > 0 || given.keepInTray)

/**
 * Keeps the reasons for the icon in `automations` and `computerUse`, and the icon itself in
 * `icon`. Whatever changes a reason calls `updateTray`, which decides whether the icon stands;
 * `showIcon` works out its text and menu anew each time.
 */
export function createTray(needs: TrayNeeds) {
  const { shell, system, windowContexts, appPrefs, isFloatingWindow, runAction, logError } = needs
  const { hostTranslate } = needs.texts
  /** What each page says of the routines that it sees. */
  const automations = new Map<number, { scope: string; count: number }>()
  // Until `initTray` is called, a click or 'quit' does nothing.
  let callbacks: TrayCallbacks = { open() {}, quit() {} }
  let computerUse: (ComputerUseControls & { state: ComputerUseState }) | null = null
  let icon: TrayIcon | null = null
  let stopFollowing = () => {}

  // For menu entries and clicks: a throw and a rejection both end in the log, so neither escapes
  // into the desktop's own code.
  const run = (what: string, act: () => unknown) => async () => {
    try {
      await act()
    } catch (error) {
      logError(what, error)
    }
  }

  /** Pages of one store see the same routines. */
  function automationTotal() {
    const scopes = new Map<string, number>()
    // The largest count of each scope stands for it, then the scopes are added up. Pages with 3
    // and 2 in one scope and 4 in another make 3 + 4 = 7.
    for (const { scope, count } of automations.values()) scopes.set(scope, Math.max(count, scopes.get(scope) ?? 0))
    return Math.min(
      most,
      [...scopes.values()].reduce((sum, count) => sum + count, 0),
    )
  }

  function computerUseActive() {
    if (!computerUse) return false
    const { running, sessions, mode, cleanupPending } = computerUse.state
    // A paused agent or a pending cleanup counts even without sessions, so that the controls stay
    // within reach.
    return (running && sessions.length > 0) || mode === 'paused' || cleanupPending
  }

  function computerUseTrayItems(): MenuItem[] {
    if (!computerUse || !computerUseActive()) return []
    const { state, control, openSettings } = computerUse
    const paused = state.mode === 'paused'
    // At least 1, since the agent can be active without any session, for instance while it clears
    // up.
    const n = Math.max(1, state.sessions.length)
    const status = paused ? 'paused' : n === 1 ? 'active_one' : 'active_many'
    const operation = (name: ComputerUseControl): MenuItem => ({
      label: hostTranslate(`computer_use.${name}`),
      run: run('computer use', () => control(name)),
    })
    return [
      { label: hostTranslate(`tray.computer_use.${status}`, { n }), enabled: false },
      operation(paused ? 'resume' : 'pause'),
      operation('stop'),
      operation('revoke'),
      ...(openSettings
        ? [{ label: hostTranslate('settings.row.this_computer'), run: run('settings', openSettings) }]
        : []),
      separator,
    ]
  }

  /** The icon as it must look now; false where the system has no place for one. */
  function showIcon(): boolean {
    const n = automationTotal()
    const many = n === 1 ? 'one' : 'many'
    let tooltip = 'Ridavuz'
    // Routines go before the agent in the tooltip; the menu shows both.
    if (n > 0) tooltip = hostTranslate(`tray.tooltip_${many}`, { n })
    else if (computerUseActive()) tooltip = hostTranslate('tray.computer_use.tooltip')
    const menu: MenuItem[] = [
      ...computerUseTrayItems(),
      ...(n > 0 ? [{ label: hostTranslate(`tray.status_${many}`, { n }), enabled: false }, separator] : []),
      { label: hostTranslate('tray.open'), run: run('tray', () => callbacks.open()) },
      { label: hostTranslate('nav.new_session'), run: run('tray', trayNewSession) },
      { label: hostTranslate('tray.quit'), run: run('tray', () => callbacks.quit()) },
    ]
    // An icon that is there is changed in place; a second `show` would be a second icon to keep
    // track of.
    if (icon) {
      icon.update({ tooltip, menu })
      return true
    }
    // Looks up `callbacks` at the moment of the click, so a later `initTray` holds for an icon
    // that is shown already.
    const click = run('tray', () => callbacks.open())
    const shown = shell.tray.show({ picture: trayPicture(system), tooltip, menu, click })
    // Where it is unsupported `icon` stays null, and the next call tries again.
    icon = shown === 'unsupported' ? null : shown
    return icon !== null
  }

  /** Answers whether the icon is there. */
  function updateTray(): boolean {
    // Each of these reasons is enough, whether or not a window is visible.
    if (automationTotal() > 0 || computerUseActive() || appPrefs.keepInTray()) return showIcon()
    const inSight = shell.windows.all().some((window) => window.visible && !isFloatingWindow(window))
    // Having no window in sight keeps an icon but doesn't create one; `hidesLastWindow` does that.
    // On macOS without another reason, an update between that call and the hiding would remove the
    // icon again, because the window is still visible.
    if (icon && !inSight) return showIcon()
    destroyTray()
    return false
  }

  function destroyTray() {
    icon?.remove()
    icon = null
  }

  async function trayNewSession() {
    if (callbacks.newSession) return void (await callbacks.newSession())
    // The first live window gets the command, or null is passed when there is none.
    await runAction(liveContexts(windowContexts)[0]?.window ?? null, 'app.new')
    // The action may have brought a window into sight, and the icon may have stood only for lack
    // of one.
    updateTray()
  }

  function setActiveAutomations(pageId: number, count: number, scope: string): number {
    // Brings any number into 0 to 1000: 2.7 becomes 2, -1 becomes 0, 5000 becomes 1000, and NaN or
    // an infinite count becomes 0.
    const whole = Number.isFinite(count) ? Math.trunc(Math.min(most, Math.max(0, count))) : 0
    // Zero is never stored, so the map holds only pages that see at least one routine.
    if (whole > 0) automations.set(pageId, { scope, count: whole })
    else automations.delete(pageId)
    updateTray()
    needs.scheduleChanged()
    // The total over all stores, not the count that this page gave.
    return automationTotal()
  }

  // Zero removes the entry, so the scope passed here is never stored.
  const clearWindowAutomations = (pageId: number) => setActiveAutomations(pageId, 0, '')

  function initTray(given: TrayCallbacks) {
    callbacks = given
    // Ends the subscriptions of an earlier call, which would otherwise run beside the new ones.
    stopFollowing()
    const offs = [
      appPrefs.onAppPrefsChange(updateTray),
      shell.windows.onOpened((window) => {
        window.onState(updateTray)
        // A closed page can't report zero itself, so its count is taken out here.
        window.onClosed(() => clearWindowAutomations(window.page.id))
      }),
    ]
    stopFollowing = () => {
      for (const off of offs) off()
    }
    updateTray()
  }

  return {
    initTray,
    updateTray,
    destroyTray,
    trayNewSession,
    computerUseTrayItems,
    setActiveAutomations,
    clearWindowAutomations,
    hasActiveAutomations: () => automationTotal() > 0,
    setTrayComputerUse(state: ComputerUseState, controls: ComputerUseControls) {
      // Replaces state and controls together, so the menu entries act through the controls that
      // came with the latest state.
      computerUse = { ...controls, state }
      updateTray()
    },
    /** Whether the last window hides when it is closed. From then on the icon is there: without it nobody came back. */
    hidesLastWindow: () =>
      shouldHideToTray({
        platform: system,
        automations: automationTotal(),
        keepInTray: appPrefs.keepInTray(),
        otherWindows: 0,
      }) && showIcon(),
    handlers: {
      'vl:tray-set-automations'({ window: { page }, folder }, active) {
        // The scope decides which counts are merged: the store if there is one, else the folder. A
        // window without a folder gets a scope from its page's id, so two of them with 2 routines
        // each make 4.
        const store = folder === null ? null : engineStoreId(folder, needs.environment)
        setActiveAutomations(page.id, active, store ?? folder ?? `window:${page.id}`)
      },
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
